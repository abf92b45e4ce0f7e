import type { DocumentBlock, DocumentTree } from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";

const paragraphOf = (block?: DocumentBlock) =>
  block && "paragraph" in block ? block.paragraph : undefined;
const idOf = (block?: DocumentBlock) => paragraphOf(block)?.sourceId ?? "";
const hasText = (block: DocumentBlock) => officeTextLines([block]).some((line) => line.trim());
const isOldHeading = (block: DocumentBlock) => paragraphOf(block)?.heading && idOf(block);

const blocksOf = ({ sections }: DocumentTree) => sections.flatMap(({ children }) => children);

/**
 * A model does not see the pictures and page breaks between the texts that it moves. They stay under their heading,
 * and go only with the texts on both of their sides.
 */
export function keepPictures(before: DocumentTree, after: DocumentTree): DocumentTree {
  const [old, now] = [blocksOf(before), blocksOf(after)];
  const places = new Map(now.map((block, at) => [idOf(block), at]));
  places.delete("");
  const carried = old.flatMap((picture, at) => {
    if (!paragraphOf(picture)?.hasObjects || hasText(picture)) return [];
    const above = old.slice(0, at);
    const heading = idOf(above.findLast(isOldHeading));
    const place = places.get(idOf(picture));
    const isInPlace =
      place !== undefined &&
      (!places.has(heading) || idOf(now.slice(0, place).findLast(isOldHeading)) === heading);
    const texts = [above.findLast(hasText), old.slice(at + 1).find(hasText)].map(idOf);
    const owner = texts.findIndex((id) => places.has(id));
    return isInPlace || owner < 0 ? [] : [{ picture, text: texts[owner], isBelow: owner === 0 }];
  });
  if (carried.length === 0) return after;

  const pictures = new Set(carried.map(({ picture }) => idOf(picture)));
  const beside = (block: DocumentBlock, isBelow: boolean) =>
    carried
      .filter((each) => each.text === idOf(block) && each.isBelow === isBelow)
      .map(({ picture }) => picture);
  const sections = after.sections.map((section) => ({
    ...section,
    children: section.children.flatMap((block) =>
      pictures.has(idOf(block)) ? [] : [...beside(block, false), block, ...beside(block, true)],
    ),
  }));
  return { ...after, sections };
}
