import { diffArrays } from "diff";
import { withoutHiddenLetters } from "#bridge/shared/hidden-letters.ts";
import type { BlockResult, BlocksResult } from "#bridge/shared/response-tags/search-replace.ts";
import { hiddenName, maskSecrets, redacted } from "#host/base/secret-files.ts";
import { describeOmission } from "./omitted-code.ts";

/**
 * Applies an edit of a model to what it is shown of a file. On the whole text it could guess a secret by
 * many searches, or make a comment of its line and read that. After a failure `content` is the text as
 * the model is shown it.
 */
export function editShownText(
  path: string,
  text: string,
  edit: (shown: string) => BlockResult | BlocksResult,
): BlocksResult {
  const show = (whole: string) => withoutHiddenLetters(maskSecrets(whole, path));
  const shown = show(text);
  const result = { content: shown, error: "", ...edit(shown) };
  const problem =
    result.success &&
    (result.content === shown ? changesNothing : describeOmission(path, shown, result.content));
  if (problem) return { success: false, content: shown, error: problem };
  if (!result.success || shown === text) return result;
  const content = withHiddenValues(result.content, shown, text);
  // The names depend on the other values of the file.
  const check = (whole: string) => show(whole).replaceAll(hiddenName, "");
  if (content !== null && check(content) === check(result.content))
    return { success: true, content, error: "" };
  const error = `${path} has values that are hidden from you. Leave each ${redacted} where it is, with the letters that follow it, or write a new value in its place.`;
  return { success: false, content: shown, error };
}

/** Weak models write the present lines as the new ones, too, and tell the user that all is done. */
const changesNothing = "It changes nothing: the new text is the same as the present one.";

/** From the first hidden value of a line to its last. In JSON, also a number is shown as a text. */
const hiddenPart = /"?(\[redacted\](?:.*\[redacted\])?(?:-[\da-f]{6})?)"?/;

interface HiddenValue {
  /** What the model is shown in its place. */
  mark: string;
  /** The last word before it, which is its key in an assignment. */
  key: string | undefined;
  value: string;
}

/** Null where an edit does not tell which value belongs where. */
function withHiddenValues(edited: string, shown: string, text: string): string | null {
  const lines = text.split("\n");
  const shownLines = shown.split("\n");
  const hidden = lines.map((line, index) => findHidden(line, shownLines[index] ?? ""));
  const named = new Map(
    hidden.flat().flatMap(({ mark, value }) => (hasName(mark) ? [[mark, value]] : [])),
  );
  /** In parts, since a call takes fewer arguments than a data file has lines. */
  const result: string[][] = [];
  /** The hidden values of the lines that the edit replaces, without those that have names. */
  let values: HiddenValue[] = [];
  for (const { added, removed, value } of diffArrays(shownLines, edited.split("\n"))) {
    if (added) {
      const filled = fillIn(value, values, named);
      if (!filled) return null;
      result.push(filled);
      continue;
    }
    const own = lines.splice(0, value.length);
    const ownHidden = hidden.splice(0, value.length).flat();
    values = removed ? ownHidden.filter(({ mark }) => !hasName(mark)) : [];
    if (!removed) result.push(own);
  }
  return lines.length === 0 ? result.flat().join("\n") : null;
}

/** By their names or keys, and those with new keys in their order. */
function fillIn(
  lines: string[],
  values: HiddenValue[],
  named: Map<string, string>,
): string[] | null {
  const rest = [...values];
  const take = (index: number) => rest.splice(index, 1)[0]?.value;
  const known = lines.map((line) => {
    const mark = hiddenPart.exec(line)?.[1] ?? "";
    if (hasName(mark)) return named.get(mark);
    const key = keyOfHidden(line);
    const index = key ? rest.findIndex((one) => one.key === key) : -1;
    return index < 0 ? undefined : take(index);
  });
  const open = lines.filter((line, index) => hiddenPart.test(line) && known[index] === undefined);
  if (open.length > 0 && (open.length !== rest.length || open.some(hasName))) return null;
  return lines.map((line, index) => line.replace(hiddenPart, () => known[index] ?? take(0) ?? ""));
}

const hasName = (shown: string) => shown.search(hiddenName) >= 0;

const keyOfHidden = (shown: string) => /([\w.-]+)"?\s*[=:]\s*"?\[redacted\]/.exec(shown)?.[1];

function findHidden(line: string, shown: string): HiddenValue[] {
  const part = hiddenPart.exec(shown);
  if (!part) return [];
  const after = shown.length - part.index - part[0].length;
  const value = line.slice(part.index, line.length - after);
  return [{ mark: part[1]!, key: keyOfHidden(shown), value }];
}
