import { looseMatcher, withoutMarkdown } from "./find-text.ts";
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
  if (plain.find.trim() === "") throw new Error('"find" is empty: quote the text to change.');
  let count = 0;
  const inTexts =
    (quote: TextChange): ChangeParagraphs =>
    (texts) => {
      const result = replaceInParagraphs(texts, quote);
      count += result?.count ?? 0;
      return result?.paragraphs;
    };
  const inRows: ChangeParagraphs = Object.assign(() => undefined, {
    inRow(cells: readonly string[]) {
      const changes = changesOfRow(cells, plain);
      if (changes) count++;
      return changes;
    },
  });
  for (const attempt of [inTexts({ find, replace }), inTexts(plain), inRows]) {
    const changed = change(tree, attempt);
    if (count > 1 && !all)
      throw new Error(
        `${JSON.stringify(find)} stands in ${count} places: quote more around it, as "Rent | monthly | 50 €" in a table, or pass "all": true.`,
      );
    if (count > 0) return changed;
  }
  throw new Error(
    `${JSON.stringify(find)} is not in the file. Quote a text as it stands there, and numbers as a whole.`,
  );
}

/** For each cell its change, when the row is the one that is quoted as "Rent | monthly | 50 €". */
function changesOfRow(cells: readonly string[], quote: TextChange): ChangeParagraphs[] | undefined {
  const [find = [], replace = []] = [quote.find, quote.replace].map((row) =>
    row
      .replaceAll(/^\s*\||\|\s*$/g, "")
      .split("|")
      .map((text) => text.trim()),
  );
  if (find.length < 2 || find.length !== replace.length) return undefined;
  const holds = (cell: string | undefined, text: string) =>
    text === "" ? cell === "" : cell !== undefined && cell.search(looseMatcher(text)) >= 0;
  const start = cells.findIndex((_, index) =>
    find.every((text, offset) => holds(cells[index + offset], text)),
  );
  if (start < 0) return undefined;
  return cells.map((_, index) => (texts) => {
    const [old, text] = [find[index - start], replace[index - start]];
    if (old === undefined || text === undefined || old === text) return undefined;
    return replaceInParagraphs(texts, { find: old, replace: text })?.paragraphs;
  });
}
