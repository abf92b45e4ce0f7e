import { type FileToRead, openFileWithinRoot, readBytes } from "#host/base/project-folder.ts";
import { maskSecrets } from "#host/base/secret-files.ts";
import { textOfPage } from "./page-words.ts";

export const isMail = (path: string): boolean => /\.eml$/i.test(path);

/** Attachments come last, and are only named. */
const maxBytes = 5 * 1024 * 1024;

/**
 * Reads a mail for a model, as mail programs show it to people. Its file may hold another text for programs that show
 * no HTML, and a stranger could name another account there.
 */
export async function readShownMail(file: FileToRead): Promise<string> {
  const { handle, size, realPath } = await openFileWithinRoot(file);
  try {
    const source = await readBytes(handle, 0, Math.min(size, maxBytes));
    return maskSecrets(await describeMail(source), realPath, file.displayPath);
  } finally {
    await handle.close();
  }
}

const shownFields = ["from", "reply-to", "to", "cc", "date", "subject"];

/** Mails that were forwarded as files, and those in them. */
const maxDepth = 5;

export async function describeMail(source: Uint8Array | string, depth = 0): Promise<string> {
  const { default: PostalMime, decodeWords } = await import("postal-mime");
  const { headers, html = "", text = "", attachments } = await PostalMime.parse(source);
  const fields = shownFields.flatMap((name) => {
    const field = headers.find(({ key }) => key === name);
    return field ? `${field.originalKey}: ${decodeWords(field.value)}` : [];
  });
  const names = attachments.map(({ filename, mimeType }) => filename ?? mimeType);
  const forwarded: string[] = [];
  for (const { mimeType, content } of attachments)
    if (mimeType === "message/rfc822" && content instanceof ArrayBuffer && depth < maxDepth)
      forwarded.push(await describeMail(new Uint8Array(content), depth + 1));
  // Some show nothing but pictures, whose words stand in the other text.
  const shown = readHtml(html) || text.trim();
  const attached = names.length > 0 && `[Attached: ${names.join(", ")}]`;
  return [fields.join("\n"), shown, attached, ...forwarded].filter(Boolean).join("\n\n");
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
