import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { parseResponseTags } from "../response-tags/parsers.ts";

/** A code block: its language, and its text. */
const codeBlock = /(?:^|\n)```([^\n]*)\n((?:(?!```).*\n)+)```/g;
/** What a user runs or reads, and no file of the project. */
const otherLanguage = /^\s*(?:(?:ba|z|fi|power)?sh(?:ell)?|console|te?xt|plaintext|mermaid)\b/i;
const treeOfFiles = /[├└]/;
/** Shown as an example of what goes in or out, unless the answer names such a file. */
const data = /^\s*(json|csv|env|http)\b/i;
const dots = /^\W*(?:\.{3}|…)\W*$/;
const filePath = /(?<![\w@.-])[\w@.-]+(?:\/[\w@.-]+)+\.[a-z]{2,5}\b/g;

/**
 * Whether an answer names files of the project and shows code that is in none of them. Models write one
 * file with a tool or tag, and the next one as an example.
 */
export async function showsUnwrittenCode(answer: string, folder: string): Promise<boolean> {
  const prose = stripModelMarkup(answer);
  const paths = new Set(prose.match(filePath));
  const blocks = Array.from(prose.matchAll(codeBlock), ([, language = "", code = ""]) =>
    otherLanguage.test(language) || treeOfFiles.test(code) || isExampleData(language, paths)
      ? []
      : linesOf(/^\s*diff\b/i.test(language) ? addedLines(code) : code),
  );
  if (paths.size === 0 || blocks.every((lines) => lines.length === 0)) return false;
  const texts = await Promise.all(Array.from(paths, (path) => findTextForPrompt(folder, path)));
  const changes = parseResponseTags(answer).map(({ content }) => content);
  const written = [...texts, ...changes].join("\n");
  // A quote may have only a part of a line, and dots for what lies between two.
  return blocks.flat().some((line) => !written.includes(line) && !dots.test(line));
}

function isExampleData(language: string, paths: ReadonlySet<string>): boolean {
  const kind = data.exec(language)?.[1]?.toLowerCase();
  return kind !== undefined && ![...paths].some((path) => path.endsWith(`.${kind}`));
}

const addedLines = (diff: string) =>
  Array.from(diff.matchAll(/^\+(?!\+\+)(.*)$/gm), ([, line]) => line).join("\n");

const linesOf = (text: string) => text.split("\n").flatMap((line) => line.trim() || []);
