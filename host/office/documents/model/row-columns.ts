import type { TableCell, TableRow } from "#bridge/shared/office/document-tree.ts";

const none = (count: number) => Array<undefined>(Math.max(0, count)).fill(undefined);

/** The columns of a row, as a model reads and writes them: each with the cell that begins there. */
export const columnsOf = ({ cells, freeColumns = 0 }: TableRow): (TableCell | undefined)[] => [
  ...none(freeColumns),
  ...cells.flatMap((cell) => [cell, ...none((cell.columnSpan ?? 1) - 1)]),
];

/** Its text would not be seen. */
export const refuseCoveredText = (text: string): Error =>
  new Error(
    `No cell of that row begins where ${JSON.stringify(text)} should stand, since others are joined there. Write "" for such columns.`,
  );
