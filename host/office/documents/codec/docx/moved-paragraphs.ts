import type { DocumentSection, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { pairClauses } from "../pair-clauses.ts";
import type { ParsedDocument } from "./read-document.ts";
import { runsOf } from "./write-runs.ts";

const textOf = (paragraph: Paragraph) =>
  runsOf(paragraph)
    .map(({ text }) => withoutNoteSigns(text))
    .join("")
    .trim();

const paragraphsOf = (sections: DocumentSection[]): Paragraph[] =>
  sections
    .flatMap(({ children }) => children ?? [])
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));

/**
 * A paragraph that was moved comes as a new one with the text of one that is gone, perhaps with another amount. It is
 * that one, so its notes, links and remarks come along, and references still find it.
 */
export function recogniseMoved(
  sections: DocumentSection[],
  document: ParsedDocument,
): DocumentSection[] {
  const paragraphs = paragraphsOf(sections);
  const old = new Map(
    paragraphsOf(document.sections).map((each) => [each.sourceId, textOf(each)] as const),
  );
  const kept = new Set(
    paragraphs
      .filter((each) => textOf(each) || each.hasObjects)
      .flatMap(({ sourceId, restOf, joined = [] }) => [sourceId, restOf, ...joined]),
  );
  const gone = new Map([...old].filter(([id, text]) => text && !kept.has(id)));
  const { added = [], settled = [] } = Object.groupBy(paragraphs, (each) =>
    textOf(each) && !each.restOf && !each.hasObjects && !old.get(each.sourceId)
      ? "added"
      : "settled",
  );
  const ids = [...gone.keys()];
  const places = pairClauses(added.map(textOf), [...gone.values()], {
    kept: settled.map(textOf),
  });
  const moved = new Map<Paragraph, string | undefined>();
  for (const [index, place] of places.entries())
    if (place !== undefined) moved.set(added[index]!, ids[place]);
  if (moved.size === 0) return sections;

  const left = new Set(moved.values());
  const identify = (paragraph: Paragraph): Paragraph => {
    const { sourceId } = paragraph;
    if (moved.has(paragraph)) return { ...paragraph, sourceId: moved.get(paragraph) };
    // An empty line may have stayed in the old place.
    return left.has(sourceId)
      ? { ...paragraph, sourceId: undefined, follows: sourceId }
      : paragraph;
  };
  return sections.map((section) => ({
    ...section,
    children: section.children?.map((block) =>
      "paragraph" in block ? { paragraph: identify(block.paragraph) } : block,
    ),
  }));
}
