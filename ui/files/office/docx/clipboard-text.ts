// What this and other programs copy, as a text and as a page that show the same.
import { raiseFigures } from "../raised-figures.ts";

const aroundBlocks = / ?(<\/?(?:p|div|h\d|li|ol|ul|body|html)\b[^<>]*>) ?/gi;

/** Word processors break the lines of their markup anywhere. */
const joinLines = (html: string) =>
  html.replaceAll(/[\t\n\r ]+/g, " ").replaceAll(aroundBlocks, "$1");

export function readClipboard(clipboardData: DataTransfer): { text: string; page: Document } {
  const text = clipboardData
    .getData("text/plain")
    .replace(/\r\n?/g, "\n")
    .replace(/(?<!\n)\n+$/, "");
  const html = clipboardData.getData("text/html");
  const isOwn = html.includes("data-of=");
  const page = new DOMParser().parseFromString(isOwn ? html : joinLines(html), "text/html");
  // Below its text, LibreOffice numbers the notes and leaves out what they say.
  for (const note of page.querySelectorAll("div[id^=sdfootnote]")) note.remove();
  // Browsers write a space at either end like this.
  for (const end of page.querySelectorAll("span"))
    if (end.textContent === "\u00a0") end.textContent = " ";
  return { text: raiseFigures(text, page), page };
}
