import type { Catalog } from "./catalog/read-catalog.ts";
import type { CatalogRows } from "./catalog/rows.ts";
import type { NotedChange } from "./data-changes.ts";
import type { KnownNames } from "./last-migration.ts";
import type { Column } from "./model.ts";
import { idOf, qualifiedName, quoteIdentifier, quoteLiteral } from "./names.ts";
import { type NameOf, NotedValues, type Value } from "./noted-values.ts";
import type { ProductionRows } from "./production-rows.ts";
import { type MigrationStatement, safe } from "./statement.ts";

// A migration gives production's rows only what development's statements surely give to each of them. Every other
// statement that has changed rows is shown to the user, unless it would change none in production.

/** A change that a migration does not repeat. */
export interface LeftOutChange {
  /** The notes that tell of it. */
  at: string[];
  /** The rows of production that may need the change, for a FROM clause. Without any, nobody has to know. */
  rows: string;
  /** The statement, or what is to be said of something else. */
  text: string;
  /** Only statements have it: what they have read, and production loses. */
  lost?: string[];
}

type MigratedRows = Pick<ProductionRows, "columnNow" | "tableNow" | "textAfter">;

const ownName: NameOf = ({ name }) => quoteIdentifier(name);
const isColumn = (part: string | Column): part is Column => typeof part !== "string";
const tableId = (target: string) => idOf({ kind: "table", target });

export class NotedChanges {
  readonly #changes: NotedChange[];
  /** When those were noted that somebody has made in production, too. */
  readonly #done: Set<string>;
  readonly #values: NotedValues;
  /** By their ids, what new columns get from others. */
  readonly #calculated = new Map<string, Value>();
  /** The ids of new columns in which production gets all that the statements have given. */
  readonly #settled = new Set<string>();
  /** How the present schemas call the noted tables and sequences, by their identities. */
  readonly #names: Map<string, string>;
  readonly #old: Catalog;
  readonly #next: Catalog;

  constructor(
    [changes, inProduction]: [development: NotedChange[], production: NotedChange[]],
    names: KnownNames,
    rows: [CatalogRows, CatalogRows],
    [old, next]: [Catalog, Catalog],
  ) {
    this.#changes = changes;
    this.#done = findRepeated(changes, inProduction);
    this.#values = new NotedValues(changes, this.#done, names, rows, [old, next]);
    const [before, after] = rows.map(({ relations }) =>
      relations.map((one) => [one.identity, qualifiedName(one.schema, one.name)] as const),
    ) as [[string, string][], [string, string][]];
    const last = names.desired.map(({ identity, name }) => [identity, name] as const);
    const byName = changes.map(({ identity, change }) => {
      const found = [...after, ...before].find(([, name]) =>
        `.${name}`.endsWith(`.${change.table}`),
      );
      return [identity, found?.[1] ?? ""] as const;
    });
    this.#names = new Map([...byName, ...before, ...last, ...after]);
    this.#old = old;
    this.#next = next;
  }

  /**
   * Returns development's catalog with what the rows of production get in new columns, unless it is the default. What
   * is calculated from other columns comes later, by `calculationOf`. `canRun` says whether an expression is still
   * right there: what it needs may be gone, or have another name. `tellsApart` says whether hardly two rows of production
   * have the same text in a column.
   */
  async withFirstValues(
    canRun: (sql: string) => Promise<boolean>,
    tellsApart: (column: Column) => Promise<boolean>,
  ): Promise<Catalog> {
    await this.#values.findNames(tellsApart);
    const next = new Map(this.#next);
    for (const [id, column] of this.#next) {
      if (column.kind !== "column" || this.#old.has(id)) continue;
      if (!this.#old.has(tableId(column.table)) || column.generated !== null || column.identity)
        continue;
      const value = this.#sureValueOf(column);
      if (value && value.by.size > 0 && (await this.#isRight(value, column, canRun))) {
        this.#settled.add(id);
        if (value.parts!.some(isColumn)) this.#calculated.set(id, value);
        else next.set(id, { ...column, valueBefore: this.#values.write(value, column, ownName) });
        continue;
      }
      const first = this.#values.firstValueOf(column.table, column.position);
      if (first === undefined) continue;
      const byDefault = this.#next.get(idOf({ kind: "default", target: column.target }));
      const isDefault =
        first === (byDefault?.kind === "default" ? byDefault.expression : "NULL") ||
        (first === "NULL" && column.isRequired);
      const isTyped = first === "NULL" || first.endsWith(`::${column.type}`);
      const sql = isTyped ? first : `(${first})::${column.type}`;
      if (isDefault || (await canRun(sql)))
        next.set(id, { ...column, valueBefore: isDefault ? null : sql });
    }
    return next;
  }

  /**
   * What a value is made of may have been changed before, and production's was not. Only the user knows whether that was
   * to tidy up, or to hide the customers' addresses from development.
   */
  #sureValueOf(column: Column): Value | undefined {
    const [value, updated] = [false, true].map((isUpdated) =>
      this.#values.valueOf(column, isUpdated),
    );
    const isSame =
      value?.parts?.length === updated?.parts?.length &&
      value?.parts?.every((part, index) => part === updated?.parts?.[index]);
    return isSame ? value : undefined;
  }

  async #isRight(value: Value, column: Column, canRun: (sql: string) => Promise<boolean>) {
    const sql = this.#values.write(value, column, ownName);
    const read = new Set(value.parts!.filter(isColumn));
    const row = [...read].map((one) => `NULL::${one.type} AS ${ownName(one)}`).join(", ");
    if (!(await canRun(`${sql} FROM (SELECT ${row} OFFSET 0) AS row`))) return false;
    // What one statement has made and another one has read would be made anew for that, such as a random code.
    const called = [...sql.matchAll(/(?<!\w)(\w+)"?\s*\(/g)].map(([, name]) => quoteLiteral(name!));
    return (
      value.by.size === 1 ||
      canRun(
        `1 / (count(*) = 0)::int FROM pg_proc WHERE provolatile = 'v' AND proname = ANY (ARRAY[${called.join(", ")}]::name[])`,
      )
    );
  }

  /** Returns what production gets in a new column after that is there, and before others are dropped or converted. */
  calculationOf(column: Column, nameOf: NameOf): string | undefined {
    const value = this.#calculated.get(idOf(column));
    return value && this.#values.write(value, column, nameOf);
  }

  /** Returns the ids of the columns that `calculationOf` reads. */
  sourcesOf(column: Column): string[] {
    return (this.#calculated.get(idOf(column))?.parts ?? []).filter(isColumn).map(idOf);
  }

  /**
   * Returns how development has given a column its type, over what production has: an SQL expression, or null for what a
   * plain change of the type does.
   */
  conversionOf(column: Column, nameOf: NameOf): string | null | undefined {
    const value = this.#values.valueOf(column, false);
    // One that was added with the name of another, and not filled from it, may be another thing.
    const readsOwn = value.parts?.some((one) => isColumn(one) && one.name === column.name);
    if (!readsOwn || !this.#isThere(value, column)) return undefined;
    return value.by.size === 0 ? null : this.#values.write(value, column, nameOf);
  }

  /** Returns what all statements have made of a column, with those that a migration does not repeat. A label is a text. */
  updatedValueOf(column: Column, nameOf: NameOf): string | undefined {
    const value = this.#values.valueOf(column, true);
    return value.parts ? this.#values.write(value, value, nameOf) : undefined;
  }

  /**
   * Returns that for a column that both databases have, if only its own updates have changed it. It tells what to do with
   * values of production that the column no longer takes, and with no others. A label is a text.
   */
  replacementOf(column: Column, nameOf: NameOf): string | undefined {
    const value = this.#values.valueOf(column, true, false);
    const isOwn = this.#values.originOf(column.table, [column.position, column.name]);
    const isUpdated = value.by.size > 0 && [...value.by].every((at) => this.#sets(at, column));
    return isOwn && isUpdated && this.#isThere(value, column)
      ? this.#values.write(value, value, nameOf)
      : undefined;
  }

  labelsOf({ type }: Column): string[] | undefined {
    return this.#values.labelsOf(this.#next, type);
  }

  /** Whether all that a value reads is there while its column is changed: others may be gone by then, or converted. */
  #isThere({ parts }: Value, column: Column): boolean {
    return (
      parts?.filter(isColumn).every((one) => {
        const kept = this.#next.get(idOf(one));
        return one.name === column.name || (kept?.kind === "column" && kept.type === one.type);
      }) ?? false
    );
  }

  /** Returns the statements by which development may have made its rows, or one column of them, fit a new rule. */
  statementsFor(table: string, column?: Column): string[] {
    const columns = [...this.#next.values()].filter(
      (one) =>
        one.kind === "column" && one.table === table && (!column || one.name === column.name),
    );
    const by = new Set(columns.flatMap((one) => [...this.#values.valueOf(one as Column, true).by]));
    return this.#changes.filter(({ at }) => by.has(at)).map(({ change }) => change.sql);
  }

  /** Returns the last number that development has set for each sequence. */
  #findCounters(): [string, NotedChange][] {
    const set = this.#changes.filter(({ change }) => change.counter !== null);
    return [...new Map(set.map((one) => [this.#nameOf(one), one]))];
  }

  /** Returns statements by which new sequences begin with the numbers that development has set. */
  setNewCounters(): MigrationStatement[] {
    return this.#findCounters().flatMap(([target, { change }]) => {
      const id = idOf({ kind: "sequence", target });
      if (this.#old.has(id) || !this.#next.has(id)) return [];
      const { counter, isCounterUsed } = change;
      // It may already count on from the rows of production.
      return safe(
        `SELECT setval(${quoteLiteral(target)}, ${counter}, ${isCounterUsed}) FROM ${target} WHERE last_value < ${counter}`,
      );
    });
  }

  /** Returns what a migration leaves out. */
  leftOut(production: MigratedRows): LeftOutChange[] {
    const counters = this.#findCounters().flatMap(([target, { at, change }]) => {
      // To go back there would give numbers once more.
      const rows = `${production.tableNow(target)} WHERE last_value < ${change.counter}`;
      const isThere = this.#old.has(idOf({ kind: "sequence", target }));
      return isThere ? { at: [at], rows, text: change.sql, lost: [] } : [];
    });
    const { differences, replaced } = this.#findDifferences(production);
    // New tables, by their identities, with the table of production that their rows come from.
    const origins = new Map<string, string>();
    const statements = groupByStatement(this.#changes).flatMap((notes): LeftOutChange[] => {
      const [first] = notes as [NotedChange];
      const names = notes.map((one) => this.#nameOf(one));
      const origin =
        names.find((name) => this.#old.has(tableId(name))) ??
        notes.map(({ identity }) => origins.get(identity)).find(Boolean);
      if (!origin || this.#done.has(first.at)) return [];
      const rows = production.tableNow(origin);
      const isForExamples = notes.some((one) => this.#values.isForExamples(one, this.#nameOf(one)));
      // In a table of one row, such as of settings, that is the same one.
      const onlyRow = `(SELECT count(*) FROM (SELECT FROM ${rows} LIMIT 2) AS rows) = 1`;
      const isOfColumns =
        notes.length === 1 && !isForExamples && this.#values.notesOf(origin).includes(first);
      const needs =
        (isOfColumns && differences.get(first.at)) ||
        (this.#isInVain(notes, isOfColumns, origins) ? [] : [isForExamples ? onlyRow : "true"]);
      if (needs.length === 0) return [];
      for (const [index, { identity }] of notes.entries())
        if (!this.#old.has(tableId(names[index]!))) origins.set(identity, origin);
      // What a statement has made of the rows depends on those before it.
      const related = this.#changes.filter((one) => names.includes(this.#nameOf(one)));
      return [
        {
          at: [first, ...related].map(({ at }) => at),
          rows: `${rows} WHERE ${needs.join(" OR ")}`,
          text: first.change.sql,
          lost: notes.flatMap((one) => this.#findLost(one, production)),
        },
      ];
    });
    return [...counters, ...replaced, ...statements].toSorted((a, b) =>
      a.at[0]! < b.at[0]! ? -1 : 1,
    );
  }

  /** Returns what a statement has read in this table, and production loses. */
  #findLost(note: NotedChange, production: MigratedRows): string[] {
    const table = this.#nameOf(note);
    if (!this.#old.has(tableId(table))) return [];
    if (!this.#next.has(tableId(table))) return [table.replace('"public".', "")];
    const { read } = note.change;
    return note.columns.flatMap((place) => {
      const isRead = read.includes(place[1]) || read.includes("*");
      const column = isRead ? this.#values.originOf(table, place) : undefined;
      return column && !this.#next.has(idOf(column)) ? production.columnNow(column) : [];
    });
  }

  #nameOf({ identity }: NotedChange): string {
    return this.#names.get(identity) ?? "";
  }

  /**
   * Returns, by the notes of statements, in which rows of production a column would hold something else after them than
   * after the migration. Also returns columns that were dropped and added anew, which a schema does not show.
   */
  #findDifferences(production: MigratedRows) {
    const differences = new Map<string, string[]>();
    const replaced: LeftOutChange[] = [];
    const columns = [...this.#next.values()].filter((one) => one.kind === "column");
    const repeated = new Set(columns.flatMap((one) => [...this.#findRepeated(one)]));
    for (const column of columns) {
      const after = production.textAfter(column);
      if (!after || column.generated !== null) continue;
      const value = this.#values.valueOf(column, true);
      const sql = this.updatedValueOf(column, (one) => production.columnNow(one));
      const difference = sql ? `${after} IS DISTINCT FROM (${sql})::text` : "true";
      const own = this.#findRepeated(column);
      for (const at of value.by) {
        const isRepeated = own.has(at) || (repeated.has(at) && !this.#sets(at, column));
        const others = differences.get(at) ?? [];
        differences.set(at, isRepeated ? others : [...others, difference]);
      }
      if (!this.#isReplaced(column)) continue;
      const table = column.table.replace('"public".', "");
      replaced.push({
        at: this.#values.notesOf(column.table).map(({ at }) => at),
        rows: `${production.tableNow(column.table)} WHERE ${difference}`,
        text: `Development has dropped ${ownName(column)} of ${table} and added it anew. Production keeps the former values. If they do not suit the new column, change them there.`,
      });
    }
    return { differences, replaced };
  }

  /** Returns the notes of the statements that the migration repeats for a column. */
  #findRepeated(column: Column): Set<string> {
    const old = this.#old.get(idOf(column));
    const isConverted =
      old?.kind === "column" && old.type !== column.type && this.conversionOf(column, ownName);
    const isRepeated = isConverted || this.#settled.has(idOf(column));
    return isRepeated ? this.#values.valueOf(column, false).by : new Set();
  }

  #sets(at: string, { position }: Column): boolean {
    const { change, columns } = this.#changes.find((one) => one.at === at)!;
    const names = [...change.filled, ...change.conversions].map(({ column }) => column);
    return columns.some((place) => place[0] === position && names.includes(place[1]));
  }

  /** Whether production has another column by that name, which stood before this one in development. */
  #isReplaced({ table, name, position }: Column): boolean {
    const isOwn = (place: number) => this.#values.originOf(table, [place, ""])?.name === name;
    return (
      !this.#values.originOf(table, [position, name]) &&
      Array.from({ length: position }, (_, index) => index).some(isOwn)
    );
  }

  /** Whether what a statement has changed is gone, such as a backup, and no other one has read it. */
  #isInVain(notes: NotedChange[], isOfColumns: boolean, origins: Map<string, string>): boolean {
    const changed = notes.filter((one) => changesRows(one) || one.change.read.length === 0);
    if (changed.length === 0)
      return !notes.some(({ change, identity }) => change.isGeneral || origins.has(identity));
    return changed.every((note) => {
      const isThere = !isOfColumns && this.#next.has(tableId(this.#nameOf(note)));
      const { identity, at, change } = note;
      const isRead = this.#changes.some(
        (one) =>
          one.identity === identity &&
          one.at > at &&
          !["", change.sql].includes(one.change.sql) &&
          !changesRows(one),
      );
      return !isThere && !isRead;
    });
  }
}

/** Whether a statement has changed rows of the noted table itself. Others tell where its rows go. */
const changesRows = ({ change }: NotedChange) =>
  change.filled.length > 0 || change.conversions.some(({ using }) => using !== null);

/**
 * Returns the notes of each statement that a schema does not show. It has one for each of its tables, and again for each
 * time that it has run.
 */
function groupByStatement(changes: NotedChange[]): NotedChange[][] {
  const groups: NotedChange[][] = [];
  for (const one of changes) {
    const { sql, counter, conversions } = one.change;
    if (sql === "" || counter !== null || (conversions.length > 0 && !changesRows(one))) continue;
    const last = groups.at(-1);
    const isSame =
      last?.[0]?.change.sql === sql && last.every(({ identity }) => identity !== one.identity);
    if (isSame) last.push(one);
    else groups.push([one]);
  }
  return groups;
}

/** Returns when the changes were noted that were made in production, too, after development. */
function findRepeated(changes: NotedChange[], done: NotedChange[]): Set<string> {
  const repeated = new Set<string>();
  for (const { at, change } of done) {
    const same = changes.find(
      (one) =>
        one.change.sql === change.sql &&
        one.change.table === change.table &&
        one.at < at &&
        !repeated.has(one.at),
    );
    if (same) repeated.add(same.at);
  }
  return repeated;
}

/**
 * Returns notes for the user: one for all statements, in their order, and one for each other thing. What it says of them
 * is true for each, whatever the migration does. It may have converted one of two columns, for example.
 */
export function describeLeftOut(changes: LeftOutChange[]): string[] {
  const others = changes.flatMap(({ lost, text }) => (lost ? [] : text));
  const statements = changes.flatMap(({ lost, text }) => (lost ? text : []));
  if (statements.length === 0) return others;
  const lost = [...new Set(changes.flatMap((one) => one.lost ?? []))].join(", ");
  const advice =
    "If production still needs any of that, run that part there yourself, in the SQL editor of the Neon console: the chat only changes development. But first check what it would do to the data there, since the migration may rename or convert what it reads.";
  const loss = `It also drops ${lost} with all values, which the statements above read. If you need to run them, have the chat add that to development again before you migrate, and drop it afterwards.`;
  const note = [
    "Development has changed data like this, and the migration does not repeat all of it:",
    statements.join(";\n"),
    lost ? `${advice} ${loss}` : advice,
  ].join("\n");
  return [note, ...others];
}
