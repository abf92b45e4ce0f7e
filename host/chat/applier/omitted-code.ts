import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";

const comment = /(?:^|[\s{};,)>])(?:\/\/|\/\*+|#|--|<!--)\s*(.*?)\s*(?:\*\/.*|-->.*)?$/;
/** In prose, the other signs begin headings and examples. */
const commentOfProse = /<!--\s*(.*?)\s*(?:-->.*)?$/;
const prose = /\.(?:mdx?|txt)$/i;

const leftOut = "rest of|existing|remaining|other|previous|same|unchanged";
/** `...rest` and `...props` are code. */
const withDots = new RegExp(`^[[(]?(?:\\.{3,}|…)(?:$|[\\s\\])*]|(?:${leftOut})\\b)`, "i");
const endings = "unchanged|the same|as before|as is|omitted|code|here|for brevity";
const withoutDots = new RegExp(
  `^[[(]?(?:(?:(?:the|all|your|keep|and) )*(?:rest|${leftOut})\\b.{0,60}\\b(?:${endings})|unchanged|no changes?)[ .…)\\]]*$`,
  "i",
);
const withoutComment = new RegExp(`^[[({]?\\s*(?:\\.{3,}|…)\\s*(?:${leftOut})\\b`, "i");

/**
 * Says why a text must not replace that of a file: models write "... rest of the code unchanged" in
 * place of what they do not repeat, and it would be gone. Undefined when it has no such line, or had it.
 */
export function describeOmission(path: string, before: string, after: string): string | undefined {
  const known = new Set(before.split("\n").map((line) => line.trim()));
  const pattern = prose.test(path) ? commentOfProse : comment;
  const omission = after.split("\n").find((line) => {
    if (known.has(line.trim())) return false;
    const text = pattern.exec(line)?.[1] ?? "";
    return withDots.test(text) || withoutDots.test(text) || withoutComment.test(line.trim());
  });
  if (omission === undefined) return undefined;
  return `"${omission.trim().slice(0, 200).toWellFormed()}" stands in place of code, which would be lost. Write each line of the new text, or replace only the lines that change.`;
}

/** As `describeOmission`, for what the file holds now, or will by then. */
export async function findOmission(
  folder: string,
  { path, written, present }: { path: string; written: string; present?: string | undefined },
): Promise<{ problem: string; fileText: string } | undefined> {
  // Few texts have such a line, and no other file has to be read for it.
  if (!describeOmission(path, "", written)) return undefined;
  const fileText = present ?? (await findTextForPrompt(folder, path)) ?? "";
  const problem = fileText && describeOmission(path, fileText, written);
  return problem ? { problem, fileText } : undefined;
}
