import type { ColumnRow, RelationRow } from "./catalog/rows.ts";
import { areRelated } from "./conversions.ts";
import { NotImplementedMigrationError } from "./errors.ts";

// A column never changes its place among the others, and a dropped one leaves its place empty. So
// each place of the old table is one of the new table, in the same order, and what that has more was
// dropped again, or added at the end.

export interface TableColumns {
  table: RelationRow;
  columns: ColumnRow[];
}

/** A column, or what a dropped one has left. */
type Place = Pick<ColumnRow, "position" | "shape"> & Partial<ColumnRow>;
type CanBe = (before: Place, after: Place) => boolean;

/** Returns those that are certain, and notes on those that may be. */
export function findRenamedColumns(
  before: TableColumns,
  after: TableColumns,
): { pairs: [ColumnRow, ColumnRow][]; notes: string[] } {
  const oldNames = namesOf(before);
  const isNew = ({ name }: Place) => name !== undefined && !oldNames.has(name);
  if (!after.columns.some(isNew)) return { pairs: [], notes: [] };
  // Another column may have got the old name since.
  const canBe: CanBe = (a, b) =>
    keepsName(a, b) ||
    (isNew(b) && b.mayBeRenamed === true && areRelated(a.type ?? "", b.type ?? ""));
  const matches = matchTables(before, after, canBe);

  const namesNow = namesOf(after);
  const table = after.table.printedName;
  const pairs: [ColumnRow, ColumnRow][] = [];
  const notes: string[] = [];
  for (const column of before.columns) {
    const found = matches ? matches.get(column)! : mayHaveBecome(column, before, after);
    const [renamed] = found.filter(isNew) as ColumnRow[];
    if (!renamed) continue;
    const [from, to] = [column.printedName, renamed.printedName];
    if (matches && found.length === 1) pairs.push([column, renamed]);
    else if (namesNow.has(column.name))
      throw new NotImplementedMigrationError(
        `Column ${to} of ${table} is new in development, and may be the former ${from}, whose name another column has now. If it is, rename ${from} to ${to} in production yourself; else add the new column there. Then migrate again.`,
      );
    else if (!column.isInherited)
      notes.push(
        `Column ${from} of ${table} is dropped with its values. If ${to} is that column under a new name, rename it in production first, and migrate again.`,
      );
  }
  return { pairs, notes };
}

/**
 * Once a column was replaced in development, its place there differs from that in production. So a
 * new column may be any that is gone. If none is, and it stands before a column that production has,
 * it is the one whose name the last of these has got.
 */
function mayHaveBecome(column: ColumnRow, before: TableColumns, after: TableColumns): ColumnRow[] {
  const [oldNames, namesNow] = [namesOf(before), namesOf(after)];
  const last = after.columns.findLast(({ name }) => oldNames.has(name));
  return after.columns.filter(({ name, type, position, mayBeRenamed }) => {
    if (oldNames.has(name) || !mayBeRenamed || !areRelated(column.type, type)) return false;
    const isGone = (one: ColumnRow) => !namesNow.has(one.name) && areRelated(one.type, type);
    if (before.columns.some(isGone)) return isGone(column);
    return last !== undefined && column.name === last.name && position < last.position;
  });
}

/** Says which columns stand in each other's places, and were renamed there. */
export function describeSwappedColumns(before: TableColumns, after: TableColumns): string[] {
  if (matchTables(before, after, keepsName)) return [];
  const [oldNames, nextNames] = [namesOf(before), namesOf(after)];
  const isKept = ({ name = "" }: Place) => oldNames.has(name) && nextNames.has(name);
  const canBe: CanBe = (a, b) =>
    keepsName(a, b) || (isKept(a) && isKept(b) && b.mayBeRenamed === true && a.type === b.type);
  const matches = matchTables(before, after, canBe);
  const swapped = before.columns.filter((column) => {
    const found = matches?.get(column) ?? [];
    return found.length > 0 && !column.isInherited && found.every((now) => !keepsName(column, now));
  });
  if (swapped.length === 0) return [];
  const names = swapped.map(({ printedName }) => printedName).join(", ");
  return [
    `The columns ${names} of ${after.table.printedName} seem to have exchanged their names in development. A migration does not repeat that. Rename them in production too, or the published app takes one for the other.`,
  ];
}

const namesOf = ({ columns }: TableColumns) => new Set(columns.map(({ name }) => name));

const keepsName: CanBe = (a, b) => (b.name === undefined ? a.shape === b.shape : a.name === b.name);

function matchTables(before: TableColumns, after: TableColumns, canBe: CanBe) {
  const inOrder = (...places: Place[]) => places.toSorted((a, b) => a.position - b.position);
  const now = inOrder(...after.columns, ...after.table.droppedColumns);
  return (
    matchPlaces(inOrder(...before.columns, ...before.table.droppedColumns), now, canBe) ??
    // Somebody has dropped a column that development never had.
    matchPlaces(inOrder(...before.columns), now, canBe)
  );
}

/** Returns for each place all that it can be in any matching of the whole, or null without one. */
function matchPlaces(before: Place[], after: Place[], canBe: CanBe): Map<Place, Place[]> | null {
  const fits = (i: number, j: number) => i < before.length && canBe(before[i]!, after[j]!);
  const canSkip = (i: number, j: number) => after[j]!.name === undefined || i === before.length;

  // Whether all places from these on can be matched.
  const isPossible = grid(before.length + 1, after.length + 1);
  isPossible[before.length]![after.length] = true;
  for (let i = before.length; i >= 0; i--) {
    for (let j = after.length - 1; j >= 0; j--) {
      isPossible[i]![j] =
        (canSkip(i, j) && isPossible[i]![j + 1]!) || (fits(i, j) && isPossible[i + 1]![j + 1]!);
    }
  }
  if (!isPossible[0]![0]) return null;

  const matches = new Map(before.map((place): [Place, Place[]] => [place, []]));
  const isReached = grid(before.length + 1, after.length + 1);
  isReached[0]![0] = true;
  for (let i = 0; i <= before.length; i++) {
    for (let j = 0; j < after.length; j++) {
      if (!isReached[i]![j]) continue;
      if (canSkip(i, j)) isReached[i]![j + 1] = true;
      if (!fits(i, j) || !isPossible[i + 1]![j + 1]) continue;
      isReached[i + 1]![j + 1] = true;
      matches.get(before[i]!)!.push(after[j]!);
    }
  }
  return matches;
}

const grid = (rows: number, columns: number) =>
  Array.from({ length: rows }, () => Array.from({ length: columns }, () => false));
