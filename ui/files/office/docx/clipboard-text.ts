// What this and other programs copy, as a text and as a page that show the same.
import type { Run } from "#bridge/shared/office/document-tree.ts";
import { raiseFigures } from "../raised-figures.ts";
import { simplify } from "./runs.ts";

const aroundBlocks = / ?(<\/?(?:p|div|h\d|li|ol|ul|body|html)\b[^<>]*>) ?/gi;

/** Word processors break the lines of their markup anywhere. */
const joinLines = (html: string) =>
  html.replaceAll(/[\t\n\r ]+/g, " ").replaceAll(aroundBlocks, "$1");

const withoutBlanks = (text: string) => text.replaceAll(/\s/g, "");

/**
 * Browsers leave the numbers of a list out of the text. Only those that are written down, as in a chat, are known: of a
 * part of a list, the others would count from 1.
 */
export function addNumbers(text: string, page: Document): string {
  const lines = text.split("\n");
  if (lines.length === 1) return text;
  const body = page.body.cloneNode(true) as HTMLElement;
  for (const item of body.querySelectorAll<HTMLLIElement>("li[value]"))
    item.prepend(`\0${item.value}\0`);
  let letters = "";
  const numbers = new Map<number, string>();
  for (const [index, part] of withoutBlanks(body.textContent).split("\0").entries())
    if (index % 2 === 0) letters += part;
    else numbers.set(letters.length, part);
  let place = 0;
  return lines
    .map((line) => {
      const words = withoutBlanks(line);
      const start = letters.indexOf(words, place);
      if (words === "" || start < 0) return line;
      place = start + words.length;
      const number = numbers.get(start);
      return number ? `${number}. ${line}` : line;
    })
    .join("\n");
}

/** Takes the signs of items away that were copied from a document as a part of the text. */
export function removeMarks(text: string, page: Document): string {
  const lines = text.split("\n");
  let at = 0;
  for (const element of page.querySelectorAll("[data-of-item]")) {
    const mark = element.textContent.trim();
    while (at < lines.length && !lines[at]!.startsWith(mark)) at++;
    if (at < lines.length) lines[at] = lines[at++]!.slice(mark.length).trimStart();
    element.remove();
  }
  return lines.join("\n");
}

export function readClipboard(clipboardData: DataTransfer): { text: string; page: Document } {
  const html = clipboardData.getData("text/html");
  const copied = clipboardData
    .getData("text/plain")
    .replace(/\r\n?/g, "\n")
    .replace(/(?<!\n)\n+$/, "");
  // Browsers copy the paragraphs of a document with an empty line after each.
  const text = html.includes("data-area=") ? copied.replaceAll("\n\n", "\n") : copied;
  const isOwn = html.includes("data-of=");
  const page = new DOMParser().parseFromString(isOwn ? html : joinLines(html), "text/html");
  // Below its text, LibreOffice numbers the notes and leaves out what they say.
  for (const note of page.querySelectorAll("div[id^=sdfootnote], style, script")) note.remove();
  // Browsers write a space at either end like this.
  for (const end of page.querySelectorAll("span"))
    if (end.textContent === "\u00a0") end.textContent = " ";
  return { text: raiseFigures(text, page), page };
}

/**
 * The text, with what is bold and the like in the page. That breaks its lines elsewhere, and leaves out the signs and
 * numbers of lists, so line by line the same letters are looked for.
 */
export function withLooksOf(page: Run[], text: string): Run[] {
  const letters = withoutBlanks(page.map((run) => run.text).join(""));
  const looks = page.flatMap(({ text: words, ...look }) =>
    Array.from({ length: withoutBlanks(words).length }, () => look),
  );
  let place = 0;
  const runs = text.split(/(?<=\n)/).flatMap((line): Run[] => {
    const words = [line, line.replace(/^\s*\S+\s+/, "")].find((part) =>
      letters.startsWith(withoutBlanks(part), place),
    );
    if (words === undefined) return [{ text: line }];
    const sign = { text: line.slice(0, line.length - words.length) };
    const rest = words.split("").map((letter) => {
      if (letter.trim()) return { text: letter, ...looks[place++] };
      return { text: letter, ...(looks[place - 1] === looks[place] && looks[place]) };
    });
    return [sign, ...rest];
  });
  return simplify(runs);
}
