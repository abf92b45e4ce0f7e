// What this and other programs copy, as a text and as a page that show the same.
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { raiseText } from "#bridge/shared/office/raised-text.ts";

const aroundBlocks = / ?(<\/?(?:p|div|h\d|li|ol|ul|body|html)\b[^>]*>) ?/gi;

/** Word processors break the lines of their markup anywhere. */
const joinLines = (html: string) =>
  html.replaceAll(/[\t\n\r ]+/g, " ").replaceAll(aroundBlocks, "$1");

export function readClipboard(clipboardData: DataTransfer): { text: string; page: Document } {
  let text = clipboardData.getData("text/plain").replace(/\r\n?/g, "\n").replace(/\n+$/, "");
  const html = clipboardData.getData("text/html");
  const isOwn = html.includes("data-of=");
  const page = new DOMParser().parseFromString(isOwn ? html : joinLines(html), "text/html");
  // Below its text, LibreOffice numbers the notes and leaves out what they say.
  for (const note of page.querySelectorAll("div[id^=sdfootnote]")) note.remove();
  // Browsers write a space at either end like this.
  for (const end of page.querySelectorAll("span"))
    if (end.textContent === "\u00a0") end.textContent = " ";
  for (const sign of page.querySelectorAll("sup")) {
    const before = page.createRange();
    before.setStart(page.body, 0);
    before.setEndBefore(sign);
    const words = Array.from(before.toString().replaceAll(/\s/g, "").slice(-20), escapeRegExp);
    const place = new RegExp(`(${words.join("\\s*") || "^"}\\s*)${escapeRegExp(sign.textContent)}`);
    const raised = raiseText(sign.textContent);
    text = text.replace(place, (_all, start: string) => start + raised);
    sign.textContent = raised;
  }
  return { text, page };
}
