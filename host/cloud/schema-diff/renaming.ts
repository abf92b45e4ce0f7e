/*
 * Changes names in production's catalog rows and collects the ALTER statements that do the same on
 * the server. Tables and columns both go through renameAll, which first moves aside any row that
 * still holds a wanted name. A rename pushes its statement, rewrites stored texts that mention the
 * old name, and changes the row in place. Later renames read those changed rows, so the statements
 * are valid only in the order in which they were pushed.
 */
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import type { CatalogRows, ColumnRow, RelationRow, TableColumns } from "./catalog/rows.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import { columnId, qualifiedName, quoteIdentifier, quoteLiteral } from "./names.ts";
import { type MigrationStatement, safe } from "./statement.ts";

type Name = Pick<ColumnRow, "name" | "printedName">;

/** Gives production's tables, sequences and columns other names: by statements, and in its rows. */
export class Renaming {
  readonly statements: MigrationStatement[] = [];
  readonly #rows: CatalogRows;
  /**
   * Keyed by the row objects themselves, so a row must be changed in place: a copy would not be
   * found here.
   */
  readonly #oldNames: Map<Name, string>;
  #retiredCount = 0;

  constructor(rows: CatalogRows) {
    this.#rows = rows;
    // Has to happen before the first rename, or changed names would be recorded as the old ones.
    this.#oldNames = new Map([...rows.relations, ...rows.columns].map((row) => [row, row.name]));
  }

  renameTables(pairs: Iterable<[RelationRow, RelationRow]>): void {
    // RENAME TO cannot move a table to another schema, so pairs that cross schemas are left out.
    const inPlace = [...pairs].filter(([before, after]) => before.schema === after.schema);
    for (const [schema, renamed] of Map.groupBy(inPlace, ([before]) => before.schema)) {
      const relations = this.#rows.relations.filter((row) => row.schema === schema);
      this.#refuseTakenNames(schema, relations, renamed);
      renameAll(relations, renamed, this.#retire, (table, to) => {
        const from = qualifiedName(schema, table.name);
        const kind = table.kind === "S" ? "SEQUENCE" : "TABLE";
        this.statements.push(safe(`ALTER ${kind} ${from} RENAME TO ${quoteIdentifier(to.name)}`));
        if (table.kind === "S") renameInDefaults(this.#rows, table.printedName, to.printedName);
        else renameType(this.#rows, table.printedName, to.printedName);
        // Comes last, because the statement and the replacements above need the old name.
        setName(table, to);
      });
    }
  }

  renameColumns({ table, columns }: TableColumns, pairs: Iterable<[ColumnRow, ColumnRow]>): void {
    renameAll(columns, pairs, this.#retire, (column, to) => {
      const names = [column, to].map(({ name }) => quoteIdentifier(name)).join(" TO ");
      // Reads the table's current name, so after renameTables the statement addresses the table by
      // its new one.
      const target = qualifiedName(table.schema, table.name);
      this.statements.push(safe(`ALTER TABLE ${target} RENAME COLUMN ${names}`));
      this.#renameInherited(table, column, to);
    });
  }

  /** What has another name now, with its old one: tables by qualified name, columns by id. */
  oldNames(): { tables: Map<string, string>; columns: Map<string, string> } {
    const [tables, columns] = [new Map<string, string>(), new Map<string, string>()];
    const relations = new Map<number, string>();
    for (const row of this.#rows.relations) {
      const name = qualifiedName(row.schema, row.name);
      const oldName = qualifiedName(row.schema, this.#oldNames.get(row) ?? "");
      relations.set(row.oid, name);
      if (oldName !== name) tables.set(name, oldName);
    }
    for (const row of this.#rows.columns) {
      const oldName = this.#oldNames.get(row) ?? "";
      const table = relations.get(row.relation);
      // A renamed table alone adds no columns here. If `orders` became `sales` and its `sum`
      // became `total`, the key is built from `sales` and `total`, and the value is `sum`.
      if (table && oldName !== row.name) columns.set(columnId(table, row.name), oldName);
    }
    return { tables, columns };
  }

  /** Tables share their names with indexes and types, which are dropped or renamed too late. */
  #refuseTakenNames(
    schema: string,
    relations: RelationRow[],
    pairs: [RelationRow, RelationRow][],
  ): void {
    const tables = new Set(relations.map(({ oid }) => oid));
    const taken = new Set([
      ...this.#rows.indexes.filter(({ relation }) => tables.has(relation)).map(nameOf),
      ...this.#rows.types.filter((type) => type.schema === schema).map(nameOf),
    ]);
    for (const [before, after] of pairs) {
      // A name held by another table is no obstacle, since renameAll retires its holder.
      if (before.name === after.name || !taken.has(after.name)) continue;
      throw new NotImplementedMigrationError(
        `Table ${before.printedName} has become ${after.printedName} in development, but an index or type has that name in production. Rename or drop it there, and migrate again.`,
      );
    }
  }

  /** The server does the same in the partitions of a table. */
  #renameInherited(table: RelationRow, column: ColumnRow, to: Name): void {
    // Kept because setName overwrites it, while the children below are still matched by the old
    // name.
    const { name } = column;
    renameInTexts(this.#rows, table.oid, column.printedName, to.printedName);
    setName(column, to);
    for (const child of this.#rows.relations.filter(({ parents }) => parents.includes(table.oid)))
      for (const own of this.#rows.columns)
        if (own.relation === child.oid && own.name === name && own.isInherited)
          this.#renameInherited(child, own, to);
  }

  /** The old name stays in the new one, since a statement that drops it is shown to the user. */
  readonly #retire = (old: Name): Name => {
    const name = `morvint_old_${++this.#retiredCount}_${old.name}`;
    // Matches the last part of a printed name, quoted or not, so a schema in front of it stays: in
    // `public.orders` only `orders` is replaced.
    const lastPart = /("(?:[^"]|"")+"|[^".]+)$/;
    return { name, printedName: old.printedName.replace(lastPart, () => quoteIdentifier(name)) };
  };
}

/** What still has a name that is wanted goes out of the way. */
function renameAll<Row extends Name>(
  rows: Row[],
  pairs: Iterable<[Row, Row]>,
  retire: (row: Row) => Name,
  rename: (row: Row, to: Name) => void,
): void {
  // To swap `a` and `b`, the first pair retires `b` to `morvint_old_1_b` and renames `a` to `b`;
  // the second then renames `morvint_old_1_b` to `a`. This works because `rename` updates the
  // rows, so each lookup sees current names.
  for (const [row, to] of pairs) {
    if (row.name === to.name) continue;
    const holder = rows.find(({ name }) => name === to.name);
    if (holder) rename(holder, retire(holder));
    rename(row, to);
  }
}

const nameOf = ({ name }: { name: string }) => name;

function setName(row: Name, { name, printedName }: Name): void {
  Object.assign(row, { name, printedName });
}

/** The type of a table's rows has the name of the table. */
function renameType(rows: CatalogRows, from: string, to: string): void {
  // Array types follow their element type: from `orders` to `sales`, `orders[]` becomes `sales[]`,
  // but `orders_log` stays. The replacement is a function so that a `$` in a name is taken
  // literally.
  const rename = (type: string) =>
    type.replace(/(\[\])+$/, "") === from ? type.replace(from, () => to) : type;
  for (const routine of rows.routines) routine.argumentTypes = routine.argumentTypes.map(rename);
  for (const column of rows.columns) column.type = rename(column.type);
  for (const index of rows.indexes)
    index.definition = index.definition.replace(` ${from} USING `, () => ` ${to} USING `);
}

function renameInDefaults(rows: CatalogRows, from: string, to: string): void {
  // Comparing the whole quoted literal keeps a sequence whose name merely contains this one from
  // being changed.
  const [before, after] = [from, to].map((name) => `${quoteLiteral(name)}::regclass`);
  for (const column of rows.columns)
    column.expression = column.expression && column.expression.replaceAll(before!, () => after!);
}

/** What belongs to the table alone names the column only there. */
function renameInTexts(rows: CatalogRows, table: number, from: string, to: string): void {
  // For `total`, this matches in `total > 0`, but not in `subtotal`, `'total'` or the call
  // `total(`.
  const name = new RegExp(`(?<![\\w$"'])${escapeRegExp(from)}(?![\\w$"'(])`, "gu");
  const rename = (text: string) => text.replace(name, () => to);
  const isOwn = ({ relation }: { relation: number }) => relation === table;
  for (const row of rows.relations)
    if (row.oid === table) row.partitionKey = row.partitionKey && rename(row.partitionKey);
  // An ordinary default cannot refer to columns, so only generated columns are rewritten.
  for (const column of rows.columns.filter(isOwn))
    if (column.generation && column.expression) column.expression = rename(column.expression);
  for (const index of rows.indexes.filter(isOwn)) {
    // The part before USING names the index and its table, either of which may be spelled like the
    // column, so only the rest is rewritten.
    const [head, ...rest] = index.definition.split(" USING ");
    index.definition = [head, rename(rest.join(" USING "))].join(" USING ");
    index.keys = index.keys?.map(rename) ?? null;
    index.condition = index.condition && rename(index.condition);
  }
  for (const constraint of rows.constraints.filter(isOwn)) {
    constraint.definition = rename(constraint.definition);
    constraint.expression = constraint.expression && rename(constraint.expression);
  }
}
