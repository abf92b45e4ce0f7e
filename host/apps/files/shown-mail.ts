import { readFileLines, readTextForModel } from "./bounded-reader.ts";
import { textOfPage } from "./page-words.ts";

type MailFile = Parameters<typeof readTextForModel>[0];

export const isMail = (path: string): boolean => /\.eml$/i.test(path);

/**
 * Reads a mail for a model, as mail programs show it to people. Its file may hold another text for programs that show
 * no HTML, and a stranger could name another account there.
 */
export async function readShownMail(file: MailFile): Promise<string> {
  // In a large one, the attachments come last.
  const source = await readTextForModel(file).catch(
    async () => (await readFileLines(file)).content,
  );
  return describeMail(source);
}

const shownFields = ["From", "Reply-To", "To", "Cc", "Date", "Subject"];

export function describeMail(source: string, depth = 0): string {
  const mail = parsePart(source);
  const fields = shownFields.flatMap((name) => {
    const value = mail.field(name);
    return value ? `${name}: ${decodeWords(value)}` : [];
  });
  const { texts, attached } = contentsOf(mail, depth);
  const names = attached.length > 0 && `[Attached: ${attached.join(", ")}]`;
  return [fields.join("\n"), ...texts, names].filter(Boolean).join("\n\n");
}

interface Part {
  field(name: string): string;
  type: string;
  body: string;
}

function parsePart(source: string): Part {
  // A part may begin with the empty line, without any field.
  const text = `\n${source.replaceAll("\r\n", "\n")}`;
  const end = `${text}\n\n`.indexOf("\n\n");
  const head = text.slice(0, end).replace(/\n[ \t]+/g, " ");
  const field = (name: string) => new RegExp(`^${name}:(.*)`, "im").exec(head)?.[1]?.trim() ?? "";
  const type = /^[\w/.+-]+/.exec(field("Content-Type"))?.[0].toLowerCase() ?? "text/plain";
  return { field, type, body: text.slice(end + 2) };
}

/** Named in a field, as the charset of a text. */
const parameterOf = (field: string, name: string): string => {
  const [, quoted, plain = ""] =
    new RegExp(`\\b${name}="([^"]*)"|\\b${name}=([^\\s;]+)`, "i").exec(field) ?? [];
  return quoted ?? plain;
};

interface Contents {
  texts: string[];
  attached: string[];
}

function contentsOf(part: Part, depth: number): Contents {
  const contentType = part.field("Content-Type");
  const disposition = part.field("Content-Disposition");
  const boundary = parameterOf(contentType, "boundary");
  if (part.type.startsWith("multipart/") && boundary && depth < 10) {
    const pieces = `\n${part.body}`.split(`\n--${boundary}`).slice(1);
    const parts = pieces
      .filter((piece) => !piece.startsWith("--"))
      .map((piece) => contentsOf(parsePart(piece.slice(piece.indexOf("\n") + 1)), depth + 1));
    // Some show nothing but pictures, whose words stand in the other text.
    const isShown = ({ texts }: Contents) => texts.some(Boolean);
    const shown = part.type === "multipart/alternative" ? parts.findLast(isShown) : undefined;
    return {
      texts: shown?.texts ?? parts.flatMap(({ texts }) => texts),
      attached: parts.flatMap(({ attached }) => attached),
    };
  }
  // One that was forwarded as it came.
  if (part.type === "message/rfc822" && depth < 10)
    return { texts: [describeMail(part.body, depth + 1)], attached: [] };
  const name = parameterOf(disposition, "filename") || parameterOf(contentType, "name");
  if (/^attachment/i.test(disposition) || !/^text\/(plain|html)$/.test(part.type))
    return { texts: [], attached: [decodeWords(name) || part.type] };
  const text = decodeBody(part, parameterOf(contentType, "charset"));
  const shown = part.type === "text/html" ? readHtml(text) : text.trim();
  return { texts: [shown], attached: [] };
}

const link =
  /<a\s(?:[^<>]*?\s)?href\s*=\s*["']([a-z][^"'<>]*)["'][^<>]*>((?:(?!<\/?a[\s>])[^])*)<\/a>/gi;
const nextCell = /<\/t[dh]\s*>(?=\s*<t[dh][\s>])/gi;
const lineEnd = /<(?:br|\/(?:blockquote|div|h\d|li|p|table|tr))(?:\s[^<>]*)?\/?>/gi;

/** In its lines and cells, and with the addresses of its links: a mail is mostly about what those lead to. */
const readHtml = (markup: string): string =>
  textOfPage(
    markup
      .replace(/(?:\s|&nbsp;)+/g, " ")
      .replace(link, (whole, address: string, words: string) =>
        words.includes(address) ? whole : `${whole} (${address})`,
      )
      .replace(nextCell, "$& | ")
      .replace(lineEnd, "$&\n"),
  )
    .split("\n")
    .map((line) => line.replace(/ +/g, " ").trim())
    // Many keep a distance by rows of empty cells.
    .filter((line) => /[^ |]/.test(line))
    .join("\n");

function decodeBody({ field, body }: Part, charset: string): string {
  const encoding = field("Content-Transfer-Encoding").toLowerCase();
  if (encoding === "base64") return decodeBytes(Buffer.from(body, "base64"), charset);
  return encoding === "quoted-printable"
    ? decodeBytes(readQuoted(body.replaceAll(/=[ \t]*\n/g, "")), charset)
    : body;
}

const readQuoted = (text: string): Buffer =>
  Buffer.from(
    text.replaceAll(/=([\da-f]{2})/gi, (_, code: string) =>
      String.fromCharCode(parseInt(code, 16)),
    ),
    "latin1",
  );

function decodeBytes(bytes: Buffer, charset: string): string {
  try {
    return new TextDecoder(charset || "utf-8").decode(bytes);
  } catch {
    return bytes.toString();
  }
}

/** Names and subjects beyond ASCII, such as "=?utf-8?B?TcO8bGxlcg==?=". */
const decodeWords = (value: string): string =>
  value
    .replaceAll(/\?=\s+=\?/g, "?==?")
    .replaceAll(
      /=\?([^?]+)\?([bq])\?([^?]*)\?=/gi,
      (_, charset: string, kind: string, text: string) =>
        decodeBytes(
          kind.toLowerCase() === "b"
            ? Buffer.from(text, "base64")
            : readQuoted(text.replaceAll("_", " ")),
          charset,
        ),
    );
