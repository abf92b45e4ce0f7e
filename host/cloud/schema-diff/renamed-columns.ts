import type { ColumnRow, TableColumns } from "./catalog/rows.ts";
import { areRelated } from "./conversions.ts";
import { NotImplementedMigrationError } from "./errors.ts";

// A column never changes its place among the others, and a dropped one leaves its place empty. So
// each place of the old table is one of the new table, in the same order, and what that has more was
// dropped again, or added at the end.

/** A column, or what a dropped one has left. */
type Place = Pick<ColumnRow, "position" | "shape"> & Partial<ColumnRow>;
type CanBe = (before: Place, after: Place) => boolean;

/** Returns those that are certain, and notes on those that may be, such as the `likely` ones. */
export function findRenamedColumns(
  before: TableColumns,
  after: TableColumns,
  likely: Map<ColumnRow, ColumnRow>,
): { pairs: [ColumnRow, ColumnRow][]; notes: string[] } {
  const [oldNames, namesNow] = [namesOf(before), namesOf(after)];
  const isNew = ({ name }: Place) => name !== undefined && !oldNames.has(name);
  // Another column may have got the old name since.
  const canBe: CanBe = (a, b) => keepsName(a, b) || (isNew(b) && mayBe(a, b));
  const matches = after.columns.some(isNew) ? matchTables(before, after, canBe) : null;
  const found = before.columns.flatMap((column): [ColumnRow, ColumnRow][] => {
    const [renamed, ...others] = (matches?.get(column) ?? []) as ColumnRow[];
    return renamed && isNew(renamed) && others.length === 0 ? [[column, renamed]] : [];
  });
  const isCertain = matches !== null && !found.some((pair) => hasRival(pair, before, after));
  const pairs = isCertain ? found.filter(([column]) => !isOnBothSides(column, namesNow)) : [];

  const taken = findTakenNames(before, after);
  const table = after.table.printedName;
  const notes: string[] = [];
  for (const column of before.columns) {
    if (pairs.some(([renamed]) => renamed === column)) continue;
    const possible = mayHaveBecome(column, before, after).filter(
      (one) => !pairs.some(([, now]) => now === one),
    );
    if (!namesNow.has(column.name)) {
      const candidates = [...possible, taken.get(column), likely.get(column)];
      const names = new Set(
        candidates.flatMap((one) => (one && !one.isFilled ? one.printedName : [])),
      );
      if (names.size > 0 && !column.isInherited)
        notes.push(describeDroppedColumn(column, [...names], after));
      continue;
    }
    const renamed = isCertain ? matches.get(column)!.find(isNew) : possible[0];
    if (renamed) {
      const [from, to] = [column.printedName, renamed.printedName];
      throw new NotImplementedMigrationError(
        `Column ${to} of ${table} is new in development, and may be the former ${from}, whose name another column has now. If it is, rename ${from} to ${to} in production yourself; else add the new column there. Then migrate again.`,
      );
    }
  }
  return { pairs, notes };
}

/**
 * Whether another column may have got the new name. Where all places of the old table fit those of
 * the new one, these decide. Where they don't, or another column has the old name now, no other one
 * may be gone that fits as well.
 */
function hasRival(
  [column, renamed]: [ColumnRow, ColumnRow],
  before: TableColumns,
  after: TableColumns,
): boolean {
  const [old, now] = [placesOf(before), placesOf(after)];
  const isSameOrder = old.every((place, index) => now[index] && mayBe(place, now[index]));
  if (isSameOrder && now[old.indexOf(column)] !== renamed) return true;
  const namesNow = namesOf(after);
  return before.columns.some(
    (other) =>
      other !== column &&
      !namesNow.has(other.name) &&
      areRelated(other.type, renamed.type) &&
      (!isSameOrder ||
        namesNow.has(column.name) ||
        (other.type === renamed.type && column.type !== renamed.type)),
  );
}

/** The columns that may be here under the name that another one had before. */
function findTakenNames(before: TableColumns, after: TableColumns): Map<ColumnRow, ColumnRow> {
  const oldNames = namesOf(before);
  const matches = matchTables(before, after, keepsName) ? null : matchTables(before, after, mayBe);
  return new Map(
    before.columns.flatMap((column): [ColumnRow, ColumnRow][] => {
      const found = matches?.get(column) ?? [];
      if (found.some((now) => keepsName(column, now))) return [];
      const taken = found.find(({ name }) => name !== undefined && oldNames.has(name));
      return taken ? [[column, taken as ColumnRow]] : [];
    }),
  );
}

/**
 * Once a column was replaced in development, its place there differs from that in production. So a
 * new column may be any that is gone. If none is, and it stands before a column that production has,
 * it is the one whose name the last of these has got.
 */
function mayHaveBecome(column: ColumnRow, before: TableColumns, after: TableColumns): ColumnRow[] {
  const [oldNames, namesNow] = [namesOf(before), namesOf(after)];
  const last = after.columns.findLast(({ name }) => oldNames.has(name));
  return after.columns.filter((now) => {
    const { name, position, mayBeRenamed } = now;
    if (oldNames.has(name) || !mayBeRenamed || !canBecome(column, now)) return false;
    const isGone = (one: ColumnRow) => !namesNow.has(one.name) && canBecome(one, now);
    if (before.columns.some(isGone)) return isGone(column);
    return last !== undefined && column.name === last.name && position < last.position;
  });
}

const describeDroppedColumn = (column: ColumnRow, names: string[], { table }: TableColumns) =>
  `Column ${column.printedName} of ${table.printedName} is dropped with its values. If ${names.join(" or ")} is that column under a new name, rename it in production first, and migrate again.`;

/** Says where the values of a column may have been copied to a new one before it was dropped. */
export function describeReplacedColumns(
  before: TableColumns,
  after: TableColumns,
  matches: Map<ColumnRow, ColumnRow>,
): string[] {
  const kept = new Set(matches.values());
  const dropped = before.columns.filter((column) => !matches.has(column) && !column.isInherited);
  const added = after.columns.filter((column) => !kept.has(column) && !column.isFilled);
  const hasName = (columns: ColumnRow[], { name }: ColumnRow) =>
    columns.some((column) => column.name === name);
  return dropped.flatMap((column) => {
    const successor = added.find((one) => !hasName(dropped, one) && canBecome(column, one));
    if (!successor || hasName(added, column)) return [];
    return describeDroppedColumn(column, [successor.printedName], after);
  });
}

/** Says which columns that production keeps were renamed to each other's names. */
export function describeSwappedColumns(before: TableColumns, after: TableColumns): string[] {
  const namesNow = namesOf(after);
  const swapped = [...findTakenNames(before, after)].filter(
    ([one]) => namesNow.has(one.name) && !one.isInherited && !isOnBothSides(one, namesNow),
  );
  if (swapped.length === 0) return [];
  const changes = swapped.map(([old, now]) => `${old.printedName} is ${now.printedName} now`);
  return [
    `Columns of ${after.table.printedName} seem to have taken each other's names in development: ${changes.join(", ")}. A migration does not repeat that. Rename them in production too, or the published app takes one for the other.`,
  ];
}

/** Whether both databases may have got the column by themselves, and others in another order. */
const isOnBothSides = ({ name, mayBeRenamed }: ColumnRow, namesNow: Set<string>) =>
  mayBeRenamed && namesNow.has(name);

const namesOf = ({ columns }: TableColumns) => new Set(columns.map(({ name }) => name));

/** In the order in which they were added. */
const placesOf = ({ columns, table }: TableColumns): Place[] =>
  [...columns, ...table.droppedColumns].toSorted((a, b) => a.position - b.position);

const keepsName: CanBe = (a, b) => (b.name === undefined ? a.shape === b.shape : a.name === b.name);

/** Whether a column was renamed, or has got its name otherwise since its table was created. */
const mayBe: CanBe = (a, b) => keepsName(a, b) || (b.mayBeRenamed === true && canBecome(a, b));

/** No column becomes a generated one. */
const canBecome = (a: Place, b: Place) =>
  a.type !== undefined && areRelated(a.type, b.type ?? "") && (!b.generation || !!a.generation);

function matchTables(before: TableColumns, after: TableColumns, canBe: CanBe) {
  const [old, now] = [placesOf(before), placesOf(after)];
  return (
    matchPlaces(old, now, canBe) ??
    // Somebody has dropped a column that development never had.
    matchPlaces(
      old.filter(({ name }) => name !== undefined),
      now,
      canBe,
    )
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
