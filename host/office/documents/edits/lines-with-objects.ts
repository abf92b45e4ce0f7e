import type { DocumentTree, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { runsOf } from "./change-paragraphs.ts";
import type { Replacement } from "./replace-once.ts";
import { textOf } from "./written-text.ts";

/** "1. Solve ." and "2. Solve ." say the same. */
const lettersOf = (text: string) => text.replaceAll(/[^\p{L}]+/gu, " ").trim();
const wordsOf = (paragraph: Paragraph) => lettersOf(textOf(runsOf(paragraph)));

const paragraphsOf = ({ sections }: DocumentTree) =>
  sections
    .flatMap(({ children }) => children)
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));

const linesWithObjects = (tree: DocumentTree) =>
  paragraphsOf(tree).filter((each) => each.hasObjects && wordsOf(each));

const refusal = (line: string) =>
  new Error(
    `Nothing was changed: lines as ${JSON.stringify(line.trim())} hold equations or pictures that you do not see, and would get those of others. Change or delete such lines one by one, and leave it to the user to move them.`,
  );

/** The equations in lines that say the same tell questions of an exam apart, but not to a model. */
export function refuseAlike(tree: DocumentTree, { find, replace }: Replacement): void {
  if (!replace.trim() || !find.includes("\n")) return;
  const lines = Map.groupBy(linesWithObjects(tree), wordsOf);
  const quoted = find.split("\n").filter((line) => (lines.get(lettersOf(line))?.length ?? 0) > 1);
  if (quoted[1]) throw refusal(quoted[1]);
}

/** A line that was written anew in another place has none of its equations there. */
export function refuseLost(before: DocumentTree, after: DocumentTree): void {
  const paragraphs = paragraphsOf(after);
  const left = new Set(paragraphs.map(({ sourceId }) => sourceId));
  const added = new Set(paragraphs.filter(({ sourceId }) => !sourceId).map(wordsOf));
  const lost = linesWithObjects(before).find(
    (each) => !left.has(each.sourceId) && added.has(wordsOf(each)),
  );
  if (lost) throw refusal(textOf(runsOf(lost)));
}
