import { diffArrays } from "diff";
import { withoutHiddenLetters } from "#bridge/shared/hidden-letters.ts";
import type { BlockResult, BlocksResult } from "#bridge/shared/response-tags/search-replace.ts";
import { findHiddenValues, hiddenName, maskSecrets, redacted } from "#host/base/secret-files.ts";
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
  const content = withHiddenValues(path, result.content, shown, text);
  const check = (whole: string) => show(whole).replaceAll(hiddenName, "");
  if (content !== null && check(content) === check(result.content))
    return { success: true, content, error: "" };
  const error = `${path} has values that are hidden from you. Leave each ${redacted} where it is, with the letters in it, or write a new value in its place.`;
  return { success: false, content: shown, error };
}

/** Weak models write the present lines as the new ones, too, and tell the user that all is done. */
const changesNothing = "It changes nothing: the new text is the same as the present one.";

/** Null where an edit does not tell which value belongs where. */
function withHiddenValues(path: string, edited: string, shown: string, text: string) {
  const values = findHiddenValues(text, path);
  const lines = text.split("\n");
  let isClear = true;
  const fillIn = (line: string) =>
    line.replaceAll(/\[redacted(-[\da-f]{6})?\]/g, (mark) => {
      const value = values.get(mark);
      isClear &&= value !== undefined;
      return value ?? "";
    });
  /** In parts, since a call takes fewer arguments than a data file has lines. */
  const result: string[][] = [];
  for (const { added, removed, value } of diffArrays(shown.split("\n"), edited.split("\n"))) {
    const own = added ? value.map(fillIn) : lines.splice(0, value.length);
    if (!removed) result.push(own);
  }
  return isClear && lines.length === 0 ? result.flat().join("\n") : null;
}
