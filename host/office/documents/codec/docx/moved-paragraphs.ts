import type { DocumentSection, Paragraph } from "#bridge/shared/office/document-tree.ts";
import type { ParsedDocument } from "./read-document.ts";
import { runsOf } from "./write-runs.ts";

const textOf = (paragraph: Paragraph) =>
  runsOf(paragraph)
    .map(({ text }) => text)
    .join("")
    .trim();

const paragraphsOf = (sections: DocumentSection[]): Paragraph[] =>
  sections
    .flatMap(({ children }) => children ?? [])
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));

/** From 0 to 1: how much of the longer text is the same at the beginning and the end of both. */
function likeness(one: string, other: string): number {
  const [shorter, longer] = [one.length, other.length].toSorted((a, b) => a - b) as [
    number,
    number,
  ];
  let start = 0;
  while (start < shorter && one[start] === other[start]) start++;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end++;
  return (start + end) / longer;
}

/**
 * A paragraph that was cut and pasted comes as a new one with the text of one that is gone, of which the user may
 * have changed a word since. It is that one, so its notes, links and remarks come along, and references still find it.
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
      .flatMap(({ sourceId, restOf }) => [sourceId, restOf]),
  );
  const gone = new Map([...old].filter(([id, text]) => text && !kept.has(id)));
  const added = paragraphs.filter(
    (each) => textOf(each) && !each.restOf && !each.hasObjects && !old.get(each.sourceId),
  );
  const moved = new Map<Paragraph, string | undefined>();
  for (const least of [1, 0.75])
    for (const each of gone.size > 0 ? added : []) {
      if (moved.has(each)) continue;
      const text = textOf(each);
      const found = [...gone].find(([, before]) => likeness(before, text) >= least);
      if (!found) continue;
      moved.set(each, found[0]);
      gone.delete(found[0]);
    }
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
