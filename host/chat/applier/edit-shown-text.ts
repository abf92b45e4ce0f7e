import { diffArrays } from "diff";
import { withoutHiddenLetters } from "#bridge/shared/hidden-letters.ts";
import type { BlockResult, BlocksResult } from "#bridge/shared/response-tags/search-replace.ts";
import { maskSecrets, redacted } from "#host/base/secret-files.ts";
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
  if (content !== null && show(content) === show(result.content))
    return { success: true, content, error: "" };
  const error = `${path} has values that are hidden from you. Leave each ${redacted} where it is, or write a new value in its place.`;
  return { success: false, content: shown, error };
}

/** Weak models write the present lines as the new ones, too, and tell the user that all is done. */
const changesNothing = "It changes nothing: the new text is the same as the present one.";

/** From the first hidden value of a line to its last. */
const hiddenPart = /\[redacted\](?:.*\[redacted\])?/;

interface HiddenValue {
  /** The last word before it, which is its key in an assignment. */
  key: string | undefined;
  value: string;
}

/** Null where an edit does not tell which value belongs where. */
function withHiddenValues(edited: string, shown: string, text: string): string | null {
  const lines = text.split("\n");
  /** In parts, since a call takes fewer arguments than a data file has lines. */
  const result: string[][] = [];
  /** The hidden values of the lines that the edit replaces. */
  let values: HiddenValue[] = [];
  for (const { added, removed, value } of diffArrays(shown.split("\n"), edited.split("\n"))) {
    if (added) {
      const filled = fillIn(value, values);
      if (!filled) return null;
      result.push(filled);
      continue;
    }
    const own = lines.splice(0, value.length);
    values = removed ? own.flatMap((line, index) => findHidden(line, value[index] ?? "")) : [];
    if (!removed) result.push(own);
  }
  return lines.length === 0 ? result.flat().join("\n") : null;
}

/** By their keys, and those with new keys in their order. */
function fillIn(lines: string[], values: HiddenValue[]): string[] | null {
  const rest = [...values];
  const take = (index: number) => rest.splice(index, 1)[0]?.value;
  const keys = lines.map(keyOfHidden);
  const known = keys.map((key) => {
    const index = key ? rest.findIndex((one) => one.key === key) : -1;
    return index < 0 ? undefined : take(index);
  });
  const isOpen = (line: string, index: number) =>
    hiddenPart.test(line) && known[index] === undefined;
  const open = lines.filter(isOpen).length;
  if (open > 0 && open !== rest.length) return null;
  return lines.map((line, index) => line.replace(hiddenPart, () => known[index] ?? take(0) ?? ""));
}

const keyOfHidden = (shown: string) => /([\w.-]+)"?\s*[=:]\s*"?\[redacted\]/.exec(shown)?.[1];

function findHidden(line: string, shown: string): HiddenValue[] {
  const part = hiddenPart.exec(shown);
  if (!part) return [];
  const after = shown.length - part.index - part[0].length;
  return [{ key: keyOfHidden(shown), value: line.slice(part.index, line.length - after) }];
}
