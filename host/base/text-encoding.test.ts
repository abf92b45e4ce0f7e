/*
 * Pins down how old files are read, changed and stored again. Files are given as raw bytes, in
 * hexadecimal or as latin1 strings, so that no encoder under test makes its own input. A typical
 * test reads such bytes with decodeText, hands an edited text to encodeLike, and compares bytes or
 * reads them once more; describeNewEncoding then gets the file before and after. The encodings of
 * a locale decide how bytes without a name are read, so where a test passes them, it passes the
 * same ones to each call.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { decodeText, describeNewEncoding, encodeLike, oldEncodingsOf } from "./text-encoding.ts";

const bytes = (...codes: number[]) => Buffer.from(codes);
/**
 * The mark becomes the bytes FF FE, by which alone UTF-16 is recognized; swap16 turns them into FE
 * FF.
 */
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, "utf16le");

test.each([
  ["UTF-8", Buffer.from("Grüße → 5 €"), "Grüße → 5 €"],
  ["UTF-8 with a mark", Buffer.from("\uFEFFGrüße"), "Grüße"],
  ["Windows-1252", bytes(0x47, 0x72, 0xfc, 0xdf, 0x65, 0x20, 0x35, 0x20, 0x80), "Grüße 5 €"],
  ["UTF-16", utf16("Grüße"), "Grüße"],
  ["UTF-16, high byte first", utf16("Grüße").swap16(), "Grüße"],
])("a text in %s is read, and written back in the same way", (_, file, text) => {
  expect(decodeText(file)?.text).toBe(text);
  expect(encodeLike(file, text)).toEqual(file);
  // Only the text is replaced in the expected result, so this also demands that the encoding is
  // found again after a letter was added.
  expect(decodeText(encodeLike(file, `${text}ä`))).toEqual({
    ...decodeText(file),
    text: `${text}ä`,
  });
});

test("a character that the old encoding lacks makes it UTF-8 with a mark", () => {
  const written = encodeLike(bytes(0xfc), "ü → ł");
  expect(String(written)).toBe("\uFEFFü → ł");
});

test("who writes a new letter into XML is told to name the new encoding there", () => {
  const xml = (encoding: string, text: string) =>
    `<?xml version="1.0" encoding="${encoding}"?><a>${text}</a>`;
  const file = Buffer.from(xml("ISO-8859-1", "ë"), "latin1");
  const written = encodeLike(file, xml("ISO-8859-1", "ë ł"));
  expect(describeNewEncoding(file, written)).toMatch(/lacks ł\. Name UTF-8 in its first line/);
  // The file has a mark by now, and encodeLike keeps that whatever name the text declares.
  const named = encodeLike(written, xml("UTF-8", "ë ł"));
  expect(String(named)).toBe(`\uFEFF${xml("UTF-8", "ë ł")}`);
});

test("who writes a new letter into a page is told what becomes of its scripts, and how to avoid it", () => {
  const file = Buffer.from("<html><body>Noël</body><script src=menu.js></script></html>", "latin1");
  const written = encodeLike(file, file.toString("latin1").replace("Noël", "→ Noël"));
  // The arrow is U+2192, which is 8594 in decimal. Browsers understand that code in HTML whatever
  // the encoding of the page.
  expect(describeNewEncoding(file, written)).toMatch(
    /misread .* windows-1252\. .* write → as &#8594;/,
  );
  // This holds a body tag but does not begin with one, so it counts as a script, where such a code
  // would not be advised.
  const script = Buffer.from("document.write('<body>Noël')", "latin1");
  const changed = encodeLike(script, script.toString("latin1").replace("Noël", "→ Noël"));
  expect(describeNewEncoding(script, changed)).not.toContain("&#");
});

test("a Chinese file gets no codes that Excel cannot read", () => {
  const file = Buffer.from("BDF0B6EE", "hex");
  // In gb18030 both new signs take four bytes. The file has only codes of two, so encodeLike
  // refuses them, and the message calls the encoding gbk.
  const written = encodeLike(file, "金额© 😀", "gb18030");
  expect(String(written)).toBe("\uFEFF金额© 😀");
  expect(describeNewEncoding(file, written, "gb18030")).toMatch(/: gbk, .* lacks ©, 😀\./);
});

// The first is valid UTF-8 and fails by its NUL alone. The picture has no NUL: in windows-1252 its
// high bytes are letters, and the control character 0x10 gives it away.
test.each([
  ["a NUL", Buffer.from("a\0b")],
  ["control characters beside high bytes", bytes(0x1f, 0x8b, 0x08, 0x00)],
  ["a picture", bytes(0xff, 0xd8, 0xff, 0xe0, 0x10, 0x4a)],
])("%s is no text", (_, file) => expect(decodeText(file)).toBeNull());

// Rows with the same locale and different scripts test the guess. For "sr-RS", the bytes of
// "Čačak" have two letters beside ASCII and no two in a row, which gives 2 and so the Latin
// windows-1250. Those of "Чачак" are a single row of high letters, which gives -1 and so
// windows-1251.
test.each([
  ["pl", "BF F3 B3 E6", "żółć"],
  ["ru-RU", "CC EE F1 EA E2 E0", "Москва"],
  ["en-US uk-UA", "B3 E6 E0", "іжа"],
  ["ko", "B1 DD BE D7", "금액"],
  ["ko", "81 41 89 E7 98 DE C6 52 A2 E6", "갂됬샾힣€"],
  ["en-US th-TH", "A4 E8 D2 B9 E9 D3", "ค่าน้ำ"],
  ["vi", "74 69 EA EC 6E 20 F0 FE", "tiến đ₫"],
  ["sr-Latn-RS", "C8 61 E8 61 6B", "Čačak"],
  ["sr-Latn-RS", "D7 E0 F7 E0 EA", "Чачак"],
  ["sr-RS", "C8 61 E8 61 6B", "Čačak"],
  ["sr-RS", "D7 E0 F7 E0 EA", "Чачак"],
  ["en-US sr-RS", "C8 61 E8 61 6B", "Čačak"],
  ["bs-BA", "D7 E0 F7 E0 EA", "Чачак"],
  ["ja", "8B E0 8A 7A FB FC", "金額髙"],
  ["ja", "D4 CF C0 DE", "ﾔﾏﾀﾞ"],
  ["ja", "6D 61 78 92 6C", "max値"],
  ["ja", "CD BD CC F3 A4 B9 A4 EB", "予約する"],
  ["zh-CN", "BD F0 B6 EE", "金额"],
  ["zh-CN", "C0 EE 99 31 D9 37 CD F5 82 30 B7 31", "李𬍛王㛃"],
  ["zh-TW", "AA F7 C3 42 A4 51", "金額十"],
  ["zh-TW", "A8 6B", "男"],
  ["de-DE", "FC 80", "ü€"],
  ["fr-MA", "C7 E1 C7 D3 E3 20 E9 74 E9", "الاسم été"],
  ["fr-MA", "C0 20 43 52 C9 C9", "À CRÉÉ"],
  ["ar-MA", "44 C9 42 49 54 3B E0", "DÉBIT;à"],
  ["ar-MA", "E1 C7", "لا"],
  ["en-IL", "F9 EC E5 ED", "שלום"],
  ["ru-IL", "F9 EC E5 ED", "שלום"],
  ["ru-IL", "CC EE F1 EA E2 E0", "Москва"],
  ["en-PL", "A3 F3 64 9F", "Łódź"],
  ["en-JP", "8B E0 8A 7A", "金額"],
  ["kk-KZ", "E4 E0", "да"],
  ["ro-MD", "CC EE F1 EA E2 E0", "Москва"],
  ["ro-MD", "42 E3 6C FE 69", "Bălţi"],
  ["ru-EE", "6A F5 75 6C 75", "jõulu"],
  ["ru-RU", "4D FC 6C 6C 65 72", "Müller"],
  ["tr-CY", "EA E1 E9", "και"],
])("what programs wrote in %s is read there, and written back", (locale, codes, text) => {
  const file = Buffer.from(codes.replaceAll(" ", ""), "hex");
  const locals = oldEncodingsOf(...locale.split(" "));
  expect(decodeText(file, ...locals)?.text).toBe(text);
  // The addition is on the line that has the old codes, so that line is encoded anew and must
  // still get the same bytes, also where a character has two codes.
  expect(encodeLike(file, `${text};1`, ...locals)).toEqual(
    Buffer.concat([file, Buffer.from(";1")]),
  );
});

// In the English file for Japan, 0x92 stands in a contraction, and 0xA9 and 0xB0 stand alone.
// Without these nothing beyond ASCII is left, so it is read as windows-1252 and not as Japanese.
test.each([
  [
    "Moldova from Romania",
    "ro_RO",
    "Europe/Chisinau",
    ["CCEEF1EAE2E0", "Москва"],
    ["4961BA69", "Iaşi"],
  ],
  [
    "Japan from America",
    "en_US",
    "Asia/Tokyo",
    ["82A882AF", "おけ"],
    ["A4AAA4B1", "おけ"],
    ["646F6E927420A9203235B043", "don’t © 25°C"],
  ],
  ["Ukraine, by either name of its zone,", "en_US", "Europe/Kiev", ["B3E6E0", "іжа"]],
])("the clock tells %s", (_, name, timeZone, ...files) => {
  onTestFinished(() => void vi.restoreAllMocks().unstubAllEnvs());
  vi.stubEnv("LC_ALL", name);
  const numbers = new Intl.NumberFormat(name.slice(0, 2)).resolvedOptions();
  // The real options are taken before the spies are set, and only the zone is exchanged.
  const dates = { ...new Intl.DateTimeFormat().resolvedOptions(), timeZone };
  vi.spyOn(Intl.NumberFormat.prototype, "resolvedOptions").mockReturnValue(numbers);
  // Only once, because countryOfClock first asks for the zone of the clock and then, by the same
  // method, for the name of each zone in the list. Those later answers must be real.
  vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValueOnce(dates);
  const locals = oldEncodingsOf();
  for (const [codes = "", text] of files)
    expect(decodeText(Buffer.from(codes, "hex"), ...locals)?.text).toBe(text);
});

test("the lines around a change keep their codes, also where a character has two", () => {
  // The euro sign stands here as A2E3 in the first line and as 80 in the third. Both decode to the
  // same character, so only the bytes show whether a line was left alone.
  const file = Buffer.from("A2E30AB1B10A800A", "hex");
  expect(decodeText(file, "gb18030")?.text).toBe("€\n北\n€\n");
  const write = (text: string) => Buffer.from(encodeLike(file, text, "gb18030")).toString("hex");
  expect(write("€\n北京\n€\n")).toBe("a2e30ab1b1bea90a800a");
  // One line equals the old text from the start and two from the end, counting the empty one after
  // the last line feed. So nothing is encoded, and only the bytes of the middle line go.
  expect(write("€\n€\n")).toBe("a2e30a800a");
  expect(write("€\n北\n€\n东")).toBe("a2e30ab1b10a800ab6ab");
  expect(write("")).toBe("");
});

const page = (charset: string, text: string) =>
  `<html>\n<meta http-equiv="Content-Type" content="text/html; charset=${charset}">\n<p>${text}</p>\n`;
/**
 * Each character up to U+00FF becomes the byte of its number, so "\xb1" puts the byte B1 into a
 * file of any encoding.
 */
const inLatin = (text: string) => Buffer.from(text, "latin1");
const arabic = (text: string) => Buffer.from(page("windows-1256", text), "latin1");

// Each row has the file before, the new text and the bytes expected. A changed name moves the page
// to that encoding, while another spelling of the same name, as "ISO-8859-2", does not. An empty
// or plain ASCII file follows the name in the new text.
test.each([
  [
    "an Arabic one",
    arabic("\xc8\xed\xca"),
    page("windows-1256", "بيت لا"),
    arabic("\xc8\xed\xca \xe1\xc7"),
  ],
  [
    "a Polish one",
    inLatin(page("iso-8859-2", "\xb1")),
    page("ISO-8859-2", "ąś"),
    inLatin(page("ISO-8859-2", "\xb1\xb6")),
  ],
  [
    "one without accents",
    inLatin(page("iso-8859-1", "a")),
    page("iso-8859-1", "é"),
    inLatin(page("iso-8859-1", "é")),
  ],
  ["a new one", inLatin(""), page("iso-8859-1", "é"), inLatin(page("iso-8859-1", "é"))],
  [
    "one that becomes UTF-8",
    inLatin(page("iso-8859-1", "é")),
    page("utf-8", "é"),
    Buffer.from(page("utf-8", "é")),
  ],
  [
    "one that its server calls UTF-8",
    Buffer.from(page("iso-8859-1", "é")),
    page("iso-8859-1", "è"),
    Buffer.from(page("iso-8859-1", "è")),
  ],
  [
    "one that loses its name",
    arabic("\xc8\xed\xca"),
    "<p>بيت</p>",
    Buffer.from("\uFEFF<p>بيت</p>"),
  ],
  [
    "one with a new letter",
    inLatin(page("iso-8859-1", "é")),
    page("iso-8859-1", "ب"),
    Buffer.from(`\uFEFF${page("iso-8859-1", "ب")}`),
  ],
])("a browser reads a page as it was written: %s", (_, file, text, written) => {
  expect(encodeLike(file, text)).toEqual(written);
  expect(decodeText(written)?.text).toBe(text);
});

// The bytes are "Привет" in windows-1251, read as windows-1252. That encoding has no "Ï", so the
// page with its right name is encoded as it was read, which leaves the bytes as they were.
test.each([
  ["with a wrong name", page("utf-8", "Ïðèâåò"), page("utf-8", "Ïðèâåò!")],
  ["that gets its right name", "<html><p>Ïðèâåò", '<html><meta charset="windows-1251"><p>Ïðèâåò'],
])("a page %s keeps the letters that were read wrongly", (_, before, text) =>
  expect(encodeLike(inLatin(before), text, "windows-1252")).toEqual(inLatin(text)),
);

// "Öl" alone is taken for Latin, but "äöü" has three high letters in a row and would be read as
// Arabic. The Chinese character is D2 BB, which is also a valid letter in UTF-8, and UTF-8 is
// tried first.
test.each([
  ["a German file on an Arabic system", "ar-MA", "Öl", "Öl\näöü ÄÖÜ"],
  ["a new Chinese page", "en-US", "", page("gb2312", "一")],
])("%s that would be read otherwise becomes UTF-8 with a mark", (_, locale, before, text) => {
  const written = encodeLike(inLatin(before), text, ...oldEncodingsOf(locale));
  expect(String(written)).toBe(`\uFEFF${text}`);
});

test("a file that was read wrongly keeps its bytes where an edit adds no letter", () => {
  const locals = oldEncodingsOf("ar-MA");
  const file = inLatin("Öl\näöü ÄÖÜ\n");
  const { text = "" } = decodeText(file, ...locals) ?? {};
  expect(text).not.toContain("Ö");
  // The removed line was what made the file look Arabic. No letter is added, so encodeLike does
  // not insist on reading the same text again, and the "Ö" comes back by itself.
  const written = encodeLike(file, text.replace(/\n.*/, ""), ...locals);
  expect(decodeText(written, ...locals)?.text).toBe("Öl\n");
});

test("who changes the name of an encoding that was only guessed is told", () => {
  const before = inLatin("<html><p>Ïðèâåò");
  const written = encodeLike(before, page("utf-8", "Ïðèâåò"), "windows-1252");
  // The new file has no mark and lacks no letter. The message comes only because the old file did
  // not name its encoding itself.
  expect(describeNewEncoding(before, written, "windows-1252")).toMatch(/was read as windows-1252/);
});

// The general table would give the euro sign the code 80, and it leaves out the codes at 0xEE.
// Only the codes found in the changed line itself keep these two.
test.each([
  ["gb18030", "A2E3 61 BDF0", "A2E3 62 BDF0"],
  ["shift_jis", "EEE0 61 8740", "EEE0 62 8740"],
] as const)("a changed line in %s keeps the codes of its characters", (encoding, file, changed) => {
  // Buffer.from stops at the first character that is no hexadecimal digit, so the spaces have to
  // go.
  const codes = (hex: string) => Buffer.from(hex.replaceAll(" ", ""), "hex");
  const text = decodeText(codes(file), encoding)?.text ?? "";
  expect(encodeLike(codes(file), text.replace("a", "b"), encoding)).toEqual(codes(changed));
});

test.each(["shift_jis", "euc-jp"] as const)(
  "a file in %s stays in it with the wave dash and minus of other keyboards",
  (encoding) => {
    const before = Buffer.from({ shift_jis: "8AFA0A", "euc-jp": "B4FC0A" }[encoding], "hex");
    const written = encodeLike(before, "期\n10〜18 −5 ¥ —\n", encoding);
    // The signs come back in the forms that Windows uses, so the text differs from what was
    // written, but the encoding stays.
    expect(decodeText(written, encoding)).toEqual({ text: "期\n10～18 －5 ￥ ―\n", encoding });
    const withOther = encodeLike(before, "期〜☃\n", encoding);
    // The full stop right after the snowman proves that the wave dash is not named as missing,
    // too.
    expect(describeNewEncoding(before, withOther, encoding)).toMatch(/lacks ☃\./);
  },
);

test("a Vietnamese file stays in its encoding, which has the tones apart", () => {
  const before = Buffer.from("74 69 EA EC 6E".replaceAll(" ", ""), "hex");
  // Here "ề" is one character, but it is stored as two bytes, EA for "ê" and CC for the tone.
  // Reading must join them again.
  const text = "tiền lãi, Đỗ Thị Ngữ ₫";
  const written = encodeLike(before, text, "windows-1258");
  expect(decodeText(written, "windows-1258")).toEqual({ text, encoding: "windows-1258" });
  const withOther = encodeLike(before, "tiền ł", "windows-1258");
  expect(describeNewEncoding(before, withOther, "windows-1258")).toMatch(/lacks ł\./);
});
