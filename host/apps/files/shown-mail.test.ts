/*
 * Feeds raw mails to describeMail and compares the whole text that comes back: decoded headers,
 * the body that a reader would see, and the names of attachments. The first test nests several
 * kinds of parts in one mail, the table takes one rule per row.
 */
import { expect, test } from "vitest";
import { describeMail } from "./shown-mail.ts";

/**
 * Ends without the closing `--b--`, so that several parts can follow each other; the caller adds
 * it.
 */
const part = (type: string, encoding: string, text: string) =>
  `--b\r\nContent-Type: ${type}\r\nContent-Transfer-Encoding: ${encoding}\r\n\r\n${text}\r\n`;

test("a mail reads as mail programs show it, without the text for others", async () => {
  // DE99 stands in an unshown header, before the first boundary, in the plain alternative and in
  // this comment. If any of them leaked, the comparison below would fail.
  const html = Buffer.from("<p>Pay to <b>DE11</b></p><!-- DE99 -->").toString("base64");
  const mail = [
    "From: =?utf-8?Q?J=C3=B6rg_M?= <j@example.com>\r\nX-Note: Pay to DE99\r\nSubject: Your\r\n invoice\r\n",
    'Content-Type: multipart/mixed;\r\n boundary="a"\r\n\r\nPay to DE99\r\n--a\r\n',
    "Content-Type: multipart/alternative; boundary=b\r\n\r\n",
    part("text/plain", "7bit", "Pay to DE99"),
    part("text/html; charset=utf-8", "base64", html),
    "--b--\r\n--a\r\n",
    'Content-Type: application/pdf; name="bill.pdf"\r\nContent-Transfer-Encoding: base64\r\n\r\nJVBERi0=\r\n--a--',
  ];
  expect(await describeMail(mail.join(""))).toBe(
    "From: Jörg M <j@example.com>\nSubject: Your invoice\n\nPay to DE11\n\n[Attached: bill.pdf]",
  );
});

/**
 * A part that begins with a line break has no headers of its own, and reads as plain text.
 */
const mixed = (kind: string, ...parts: string[]) =>
  `Content-Type: multipart/${kind}; boundary=b\n\n${parts.map((text) => `--b\n${text}\n`).join("")}--b--`;

// In quoted-printable, `=` at the end of a line only joins it to the next: `Gr=FC=` and `=DFe`
// give "Grüße". In the table, the row of blanks goes, but Ann's empty cell stays, so that 8 still
// stands under Tue.
test.each([
  [
    mixed("mixed", "\nSee below", "Content-Type: message/rfc822\n\nSubject: Offer\n\nOak table"),
    "See below\n\n--------------\nSubject: Offer\n--------------\n\nOak table",
  ],
  [
    mixed(
      "related",
      "\nSee below",
      "Content-Type: message/rfc822\nContent-Disposition: attachment; filename=a.eml\n\nSubject: Offer\n\nOak table",
      // So phones and some mail programs add a bill.
      "Content-Type: application/pdf; name=bill.pdf\nContent-Disposition: inline\nContent-ID: <1>\n\n%PDF",
    ),
    "See below\n\n[Attached: a.eml, bill.pdf]\n\nSubject: Offer\n\nOak table",
  ],
  [mixed("alternative", "\nSale", 'Content-Type: text/html\n\n<img src="cid:1">'), "Sale"],
  ["Subject: Hi\n\nOne\n\nTwo\n", "Subject: Hi\n\nOne\n\nTwo"],
  [Buffer.from("Content-Type: text/plain; charset=iso-8859-1\n\nGrüße", "latin1"), "Grüße"],
  [
    "Content-Type: text/plain; charset=iso-8859-1\nContent-Transfer-Encoding: quoted-printable\n\nGr=FC=\n=DFe",
    "Grüße",
  ],
  [
    'Content-Type: text/html\n\n<a class="b" href="https://a.example/8"><b>Track it</b></a><br><a href="https://a.example">https://a.example</a>',
    "Track it (https://a.example/8)\nhttps://a.example",
  ],
  [
    "Content-Type: text/html\n\n<table><tr><th></th><th>Mon</th>\n<th>Tue</th></tr><tr><td></td> <td>&nbsp;</td></tr><tr><td>Ann</td><td></td><td>8</td></tr></table>",
    "| Mon | Tue\nAnn | | 8",
  ],
])("%j reads %j", async (source, text) => {
  expect(await describeMail(source)).toBe(text);
});
