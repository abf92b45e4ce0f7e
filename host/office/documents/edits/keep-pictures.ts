/*
 * Puts objects without text back where they belong after a model has moved the texts or table rows
 * around them. `keepPictures` first lets `keepPicturesInRows` mend the tables, then compares the
 * outline of the old blocks with that of the new ones, and carries along the paragraphs that have
 * lost their surroundings. Within tables, `movePictures` pairs rows by their text and swaps the
 * contents of picture cells. Blocks are found again by `sourceId`, with "" for those that have
 * none.
 */
import type {
  DocumentBlock,
  DocumentTree,
  Table,
  TableCell,
  TableRow,
} from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import { pairClauses } from "../codec/pair-clauses.ts";

const paragraphOf = (block?: DocumentBlock) =>
  block && "paragraph" in block ? block.paragraph : undefined;
const idOf = (block?: DocumentBlock) => paragraphOf(block)?.sourceId ?? "";
const hasText = (block: DocumentBlock) => officeTextLines([block]).some((line) => line.trim());

const blocksOf = ({ sections }: DocumentTree) => sections.flatMap(({ children }) => children);

/** The ids of the old texts and headings. What a model has added has none. */
const outlineOf = (blocks: DocumentBlock[]) => ({
  headings: blocks.map((block) => (paragraphOf(block)?.heading ? idOf(block) : "")),
  texts: blocks.map((block) => (hasText(block) ? idOf(block) : "")),
});

/** The heading above a place, and the texts above and below it. */
const idsAround = ({ headings, texts }: ReturnType<typeof outlineOf>, at: number) => ({
  heading: headings.slice(0, at).findLast(Boolean) ?? "",
  texts: [texts.slice(0, at).findLast(Boolean), texts.slice(at + 1).find(Boolean)],
});

/**
 * A model does not see the pictures, equations and page breaks between the texts that it moves. They stay under their
 * heading and beside their text, and go only with the texts on both of their sides.
 */
export function keepPictures(before: DocumentTree, changed: DocumentTree): DocumentTree {
  const after = keepPicturesInRows(before, changed);
  const [old, now] = [blocksOf(before), blocksOf(after)];
  // Tables and new paragraphs share the id "", which is deleted next so that a missing neighbour
  // is not taken for one that is still there.
  const places = new Map(now.map((block, at) => [idOf(block), at]));
  places.delete("");
  const [outline, outlineNow] = [outlineOf(old), outlineOf(now)];
  const carried = old.flatMap((picture, at) => {
    if (!paragraphOf(picture)?.hasObjects || hasText(picture)) return [];
    const { heading, texts } = idsAround(outline, at);
    // The text above comes first, then the one below. If neither is left, `owner` is -1, `text` is
    // undefined, and the picture is not carried.
    const owner = texts.findIndex((id) => id && places.has(id));
    const text = texts[owner];
    if (!text) return [];
    const place = places.get(idOf(picture));
    if (place !== undefined) {
      // It stays where it is if its heading is the same, or gone, and one neighbour is still on
      // the same side. Blocks without an id do not count as neighbours, so a new paragraph in
      // between changes nothing. With A, picture, B turned into B, picture, A, neither side fits,
      // and the picture goes below A.
      const around = idsAround(outlineNow, place);
      const isUnderHeading = !places.has(heading) || around.heading === heading;
      if (isUnderHeading && texts.some((id, side) => id === around.texts[side])) return [];
    }
    return [{ picture, text, isBelow: owner === 0 }];
  });
  if (carried.length === 0) return after;

  // Carried pictures are dropped from their present place before they are put beside their text,
  // or they would be there twice. One that is no longer in the new tree comes back as well.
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

/**
 * A cell with any text is not a picture cell, so a photo with a caption in the same cell stays
 * with its row.
 */
const isPicture = ({ children }: TableCell) =>
  !children.some(hasText) && children.some((block) => paragraphOf(block)?.hasObjects);
const textOf = ({ cells }: TableRow) => officeTextLines(cells).join(" ").trim();

/** Where a model sorts the pupils of a class, each photo goes along with its name. */
function keepPicturesInRows(before: DocumentTree, after: DocumentTree): DocumentTree {
  const tables = new Map(
    blocksOf(before).flatMap((block) =>
      "table" in block && block.table.rows.some(({ cells }) => cells.some(isPicture))
        ? [[block.table.sourceId, block.table]]
        : [],
    ),
  );
  if (tables.size === 0) return after;
  const sections = after.sections.map((section) => ({
    ...section,
    children: section.children.map((block) => {
      const old = "table" in block && tables.get(block.table.sourceId);
      return old ? { table: movePictures(old, block.table) } : block;
    }),
  }));
  return { ...after, sections };
}

function movePictures(old: Table, table: Table): Table {
  // Rows keep their ids when a model writes other texts into them, so a row with a known id but
  // another text may now be about someone else. Such rows, and new ones, are paired with the old
  // rows that no settled row holds.
  const origins = new Map(old.rows.map((row) => [row.sourceId, row]));
  const isChanged = (row: TableRow) => {
    const origin = origins.get(row.sourceId);
    return !origin || textOf(origin) !== textOf(row);
  };
  const changed = table.rows.filter(isChanged);
  const settled = table.rows.filter((row) => !isChanged(row));
  const kept = new Set(settled.map(({ sourceId }) => sourceId));
  const free = old.rows.filter(({ sourceId }) => !kept.has(sourceId));
  // Both `own` and `places` are indexes into `free`, which lets the steps below compare them. -1
  // marks a row whose id is not in there.
  const own = changed.map(({ sourceId }) => free.findIndex((row) => row.sourceId === sourceId));
  const places = pairClauses(changed.map(textOf), free.map(textOf), {
    own,
    kept: settled.map(textOf),
  });
  // With old rows Ann and Ben now reading Ben and Ann, `own` is [0, 1] and `places` [1, 0], so the
  // photos change rows. If nobody has taken the old row of an unpaired one, it counts as rewritten
  // and keeps its photo.
  const rows = table.rows.map((row) => {
    const at = changed.indexOf(row);
    const place = places[at];
    // A new pupil in the row of one who stands elsewhere now has no photo yet.
    if (at < 0 || place === own[at] || (place === undefined && !places.includes(own[at])))
      return row;
    // Cells are matched by their column. Without a former row, a picture cell gets an empty
    // paragraph, so that it does not show the photo of another.
    const cells = row.cells.map((cell, index) => {
      const former = place === undefined ? undefined : free[place]?.cells[index];
      return isPicture(cell) || (former && isPicture(former))
        ? { ...cell, children: former?.children ?? [{ paragraph: {} }] }
        : cell;
    });
    return { ...row, cells };
  });
  return { ...table, rows };
}
