import { withoutMarkdown } from "./find-text.ts";
import { type ChangeParagraphs, replaceInParagraphs, type TextChange } from "./replace-text.ts";

/**
 * Replaces a text that a model quotes from a file. `change` goes through its texts. Throws, with what to
 * do about it, when the text stands nowhere, or in several places that were not all meant.
 */
export function replaceOnce<Tree>(
  tree: Tree,
  { find, replace, all }: TextChange & { all?: boolean },
  change: (tree: Tree, paragraphs: ChangeParagraphs) => Tree,
): Tree {
  const plain = { find: withoutMarkdown(find), replace: withoutMarkdown(replace) };
  for (const quote of [{ find, replace }, plain]) {
    if (quote.find.trim() === "") throw new Error('"find" is empty: quote the text to change.');
    let count = 0;
    const changed = change(tree, (texts) => {
      const result = replaceInParagraphs(texts, quote);
      count += result?.count ?? 0;
      return result?.paragraphs;
    });
    if (count > 1 && !all)
      throw new Error(
        `${JSON.stringify(find)} stands in ${count} places: quote more of the text around it, or pass "all": true.`,
      );
    if (count > 0) return changed;
  }
  throw new Error(
    `${JSON.stringify(find)} is not in the file. Quote a text as it stands there, within one table cell, and numbers as a whole.`,
  );
}
