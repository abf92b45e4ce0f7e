import type { Catalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, tablesOf } from "./catalog/rows.ts";
import type { NotedChange } from "./data-changes.ts";
import { type KnownNames, knownPositions } from "./last-migration.ts";
import type { Column } from "./model.ts";
import { columnId, idOf, qualifiedName, quoteIdentifier, quoteLiteral } from "./names.ts";
import type { ProductionRows } from "./production-rows.ts";
import { type MigrationStatement, safe } from "./statement.ts";

export interface KnownConversion {
  /** An SQL expression, or null for what a plain change of the type does. */
  value: string | null;
  /** Values were also changed apart from that. */
  isDoubtful: boolean;
}

/** A change that a migration does not repeat. */
export interface LeftOutChange {
  /** The notes that tell of it. */
  at: string[];
  /** The rows of production that may need the change, for a FROM clause. Without any, nobody has to know. */
  rows: string;
  text: string;
  /** The change needs what the migration drops, so nobody can make it afterwards. */
  isTooLate?: boolean;
}

/** Position, name and type of a column at some time. */
type Place = NotedChange["columns"][number];
type NameOf = (column: Column) => string;

type MigratedRows = Pick<ProductionRows, "columnNow" | "tableNow" | "valueAfter">;

interface ChangedTable {
  changes: NotedChange[];
  /** Those of a table that it has taken the place of. */
  formerChanges: NotedChange[];
  positionInProduction: ReturnType<typeof knownPositions>;
}

interface Value {
  /** Over the columns of production. */
  sql: string;
  /** The type that the value has; any other needs a cast. */
  type?: string;
  /** The value is a column of production, to be cast at most. */
  isPlain: boolean;
}

/** As PostgreSQL writes the names of types: with their schema, unless they are its own. */
const isUserType = (type: string) => /^[^ ]+\.[^ ]+$/.test(type);
const enumTarget = (type: string) =>
  type
    .split(".")
    .map((part) => (part.startsWith('"') ? part : `"${part}"`))
    .join(".");

/** In casts, which is where an expression names types. */
const renameType = (sql: string, from: string, to: string): string =>
  sql.replaceAll(/(?<=::\s*)(?:(?:"[^"]+"|\w+)\.)?(?:"[^"]+"|\w+)/g, (name) =>
    enumTarget(name).split(".").at(-1) === enumTarget(from).split(".").at(-1) ? to : name,
  );

const castTo = (type: string, value: Value) =>
  value.type === type ? value.sql : `(${value.sql})::${type}`;

/** What development has done to rows that production may have, too. */
export class NotedChanges {
  readonly #tables: Map<string, ChangedTable>;
  /** By their SQL. A statement has a note for each of its tables, and again for each time that it has run. */
  readonly #statements: Map<string, NotedChange[]>;
  /** How the present schemas call the noted tables. */
  readonly #names: Map<NotedChange, string>;
  /** Those of tables that development no longer has. */
  readonly #gone: Set<NotedChange>;
  /** By the names of the sequences. */
  readonly #counters: [string, NotedChange][];
  /** Production's. */
  readonly #timeSettings: string;
  readonly #old: Catalog;
  readonly #next: Catalog;

  constructor(
    changes: NotedChange[],
    names: KnownNames,
    [oldRows, nextRows]: [CatalogRows, CatalogRows],
    [old, next]: [Catalog, Catalog],
  ) {
    const byIdentity = Map.groupBy(changes, ({ identity }) => identity);
    const namesOf = (rows: CatalogRows) =>
      tablesOf(rows).map((one) => ({
        identity: one.identity,
        name: qualifiedName(one.schema, one.name),
      }));
    const [before, after] = [namesOf(oldRows), namesOf(nextRows)];
    const byNow = new Map(
      [...before, ...names.desired, ...after].map(({ identity, name }) => [identity, name]),
    );
    this.#names = new Map(
      changes.flatMap((one) => {
        const isNamed = ({ name }: { name: string }) => `.${name}`.endsWith(`.${one.change.table}`);
        const name = byNow.get(one.identity) ?? [...after, ...before].find(isNamed)?.name;
        return name ? [[one, name]] : [];
      }),
    );
    const present = new Set(after.map(({ identity }) => identity));
    this.#gone = new Set(changes.filter(({ identity }) => !present.has(identity)));
    this.#statements = Map.groupBy(changes, ({ change }) => change.sql);
    this.#statements.delete("");
    this.#tables = new Map(
      after.map(({ identity, name }) => {
        const inProduction = before.find((one) => one.name === name)?.identity;
        const positionInProduction = knownPositions(inProduction, identity, names);
        const formerChanges = [...this.#gone].filter((one) => this.#names.get(one) === name);
        const own = byIdentity.get(identity) ?? [];
        return [name, { changes: own, formerChanges, positionInProduction }];
      }),
    );
    this.#counters = nextRows.relations.flatMap(({ kind, identity, schema, name }) => {
      const own = kind === "S" ? byIdentity.get(identity)?.at(-1) : undefined;
      return own ? [[qualifiedName(schema, name), own]] : [];
    });
    this.#timeSettings = oldRows.times.settings;
    this.#old = old;
    this.#next = next;
  }

  /** Returns how development has given a column its type, over what production has. */
  conversionOf(column: Column, nameOf: NameOf): KnownConversion | undefined {
    const value = this.#valueOf(column, nameOf);
    if (!value) return undefined;
    const changes = this.#changesOf(column.table);
    const isDoubtful = changes.some(({ change, columns }, index) => {
      const find = (places: Place[] = []) =>
        places.find(([position]) => position === column.position);
      const place = find(columns);
      const origin = place && this.#originOf(column.table, place);
      if (!origin) return false;
      const isFilled = change.isGeneral && change.filled.some((one) => one.column === place[1]);
      // The column left production's type, so `leftOut` told the user to run it there; he may have done so.
      const isLeftOut =
        find(changes[index + 1]?.columns)?.[2] === origin.type &&
        change.conversions.some((one) => one.column === place[1] && one.using !== null);
      return isFilled || isLeftOut || this.#readsTimesOtherwise(change, place, column);
    });
    return { value: value.isPlain ? null : value.sql, isDoubtful };
  }

  /** After a SET, for example, 05/12 may have been another day there, and 9:00 another time. */
  #readsTimesOtherwise(
    { conversions, timeSettings }: NotedChange["change"],
    place: Place,
    { type }: Column,
  ) {
    const own = conversions.find(({ column }) => column === place[1]);
    const mentioned = [place[2], type, ...(own?.using ?? [])].join(" ");
    return (
      own !== undefined &&
      (timeSettings ?? this.#timeSettings) !== this.#timeSettings &&
      /date|time|interval/i.test(mentioned)
    );
  }

  /**
   * Returns what development has last written into a column that both databases have. It tells what to
   * do with values of production that the column no longer takes, and with no others.
   */
  replacementOf(column: Column, nameOf: NameOf): string | undefined {
    const changes = this.#changesOf(column.table);
    const placeAt = (index: number) =>
      changes[index]!.columns.find(([position]) => position === column.position);
    const writerAt = (index: number) =>
      changes[index]!.change.filled.find((one) => one.column === placeAt(index)?.[1] && one.value);
    const last = changes.findLastIndex((_, index) => writerAt(index));
    const place = last < 0 ? undefined : placeAt(last);
    if (!place || !this.#originOf(column.table, place)) return undefined;
    return this.#evaluate(last, column, place, { using: writerAt(last)!.value }, nameOf)?.sql;
  }

  #changesOf(table: string): NotedChange[] {
    return this.#tables.get(table)?.changes ?? [];
  }

  #valueOf(column: Column, nameOf: NameOf): Value | undefined {
    const { table, position, name, type } = column;
    const place: Place = [position, name, type];
    let readsOld = this.#originOf(table, place) !== undefined;
    const value = this.#valueBefore(this.#changesOf(table).length, column, place, (one) => {
      readsOld ||= one.name === name;
      return nameOf(one);
    });
    // One that was added with the name of another, and not filled from it, may be another thing.
    return readsOld ? value : undefined;
  }

  /** Returns what a column held before a change, where the values of `target` come from it. */
  #valueBefore(end: number, target: Column, place: Place, nameOf: NameOf): Value | undefined {
    const changes = this.#changesOf(target.table);
    const [position, , type] = place;
    const origin = this.#originOf(target.table, place);
    const placeAt = (index: number) => changes[index]?.columns.find(([one]) => one === position);
    const setterAt = (index: number) => {
      const { conversions, filled } = changes[index]!.change;
      // What is done to existing values may be meant for the rows of development alone.
      const setters = [...conversions, ...(origin ? [] : filled)];
      return setters.find(({ column }) => column === placeAt(index)?.[1]);
    };
    const last = changes.findLastIndex((_, index) => index < end && setterAt(index));
    if (last >= 0) {
      const isConversion = changes[last]!.change.conversions.length > 0;
      // With another type by then, it was converted once more, and nobody has noted how.
      const isKnown = this.#isSameType(placeAt(isConversion ? last + 1 : last)?.[2], type);
      const value =
        isKnown && this.#evaluate(last, target, placeAt(last)!, setterAt(last)!, nameOf);
      if (value) return value;
    } else if (!origin) {
      // The column was empty when it was added, unless it had a default.
      const column = this.#columnsOf(this.#next, target.table).find(
        (one) => one.position === position,
      );
      const hasDefault = column && this.#next.has(idOf({ kind: "default", target: column.target }));
      const sql = column?.valueBefore ?? (hasDefault ? undefined : "NULL");
      return sql === undefined ? undefined : { sql, isPlain: false };
    }
    // Production may have been converted by hand, up to this point.
    if (!origin || !this.#isSameType(type, origin.type)) return undefined;
    // Another column may be gone, or have another type, before this one is converted.
    const kept = this.#next.get(idOf(origin));
    const isThere = origin.name === target.name || (kept?.kind === "column" && kept.type === type);
    return isThere ? { sql: nameOf(origin), type, isPlain: true } : undefined;
  }

  /**
   * An enum is replaced by a new one, and one of the two is renamed for that. Nobody notes a new name, but
   * then no type has the noted one any more.
   */
  #isSameType(noted: string | undefined, type: string): boolean {
    const isEnum = (name: string) =>
      [this.#old, this.#next].some((catalog) =>
        catalog.has(idOf({ kind: "enum", target: enumTarget(name) })),
      );
    return (
      noted === type || (noted !== undefined && isEnum(type) && isUserType(noted) && !isEnum(noted))
    );
  }

  /** Returns what a change has made of a column. */
  #evaluate(
    index: number,
    target: Column,
    place: Place,
    { using }: { using: string[] | null },
    nameOf: NameOf,
  ): Value | undefined {
    const { change, columns } = this.#changesOf(target.table)[index]!;
    if (using === null) {
      // Other rows have decided on the values of an update.
      const value =
        change.filled.length > 0 ? undefined : this.#valueBefore(index, target, place, nameOf);
      return value && (value.isPlain ? value : { sql: castTo(place[2], value), isPlain: false });
    }
    const typeAfter = this.#changesOf(target.table)[index + 1]?.columns.find(
      ([position]) => position === place[0],
    )?.[2];
    const isRenamed = typeAfter !== target.type && this.#isSameType(typeAfter, target.type);
    const parts = using.map((part, number) => {
      if (number % 2 === 0) return isRenamed ? renameType(part, typeAfter!, target.type) : part;
      const read = columns.find(([, name]) => name === part);
      const value = read && this.#valueBefore(index, target, read, nameOf);
      return value && castTo(read[2], value);
    });
    return parts.includes(undefined) ? undefined : { sql: parts.join(""), isPlain: false };
  }

  /** Finds the column of production that one of development was when both were the same. */
  #originOf(table: string, [position, name]: Place): Column | undefined {
    const before = this.#columnsOf(this.#old, table);
    const find = this.#tables.get(table)?.positionInProduction;
    if (find) return before.find((column) => column.position === find(position));
    const now = this.#columnsOf(this.#next, table).find((column) => column.position === position);
    return before.find((column) => column.name === (now?.name ?? name));
  }

  #columnsOf(catalog: Catalog, table: string): Column[] {
    const object = catalog.get(idOf({ kind: "table", target: table }));
    return (object?.kind === "table" ? object.columns : []).map((id) => catalog.get(id) as Column);
  }

  /** Returns statements by which new sequences begin with the numbers that development has set. */
  setNewCounters(): MigrationStatement[] {
    return this.#counters.flatMap(([target, { change }]) => {
      const id = idOf({ kind: "sequence", target });
      if (this.#old.has(id) || !this.#next.has(id) || !change.counter) return [];
      const { counter, isCounterUsed } = change;
      // It may already count on from the rows of production.
      return safe(
        `SELECT setval(${quoteLiteral(target)}, ${counter}, ${isCounterUsed}) FROM ${target} WHERE last_value < ${counter}`,
      );
    });
  }

  /** Returns what a migration leaves out, without what somebody has done in production since. */
  leftOut(production: MigratedRows, done: NotedChange[] = []): LeftOutChange[] {
    const isDone = (sql: string) => done.some(({ change }) => change.sql === sql);
    const nameOf: NameOf = (column) => production.columnNow(column);
    const counters = this.#counters.flatMap(([target, { at, change }]) => {
      // To go back there would give numbers once more.
      const rows = `${production.tableNow(target)} WHERE last_value < ${change.counter}`;
      const isThere = this.#old.has(idOf({ kind: "sequence", target }));
      return isThere ? { at: [at], rows, text: describeCounter(change.sql) } : [];
    });
    const repeated = findRepeated([...this.#statements.values()].flat(), done);
    const explained = new Set<Column>();
    const tables = [...this.#tables].flatMap(([table, { changes, formerChanges }]) => {
      const before = this.#columnsOf(this.#old, table);
      const after = this.#columnsOf(this.#next, table);
      if (!this.#old.has(idOf({ kind: "table", target: table }))) return [];
      const at = changes.map((one) => one.at);

      // The schema does not show what was calculated and has its former type.
      const anew = after.flatMap((column) => {
        const old = before.find(({ name }) => name === column.name);
        if (!old) return [];
        const value = this.#valueOf(column, nameOf);
        if (value && !value.isPlain) explained.add(column);
        if (!value || value.isPlain || old.type !== column.type) return [];
        // An enum without them is made anew, and the column converted with it.
        if (this.#losesLabels(column.type)) return [];
        const then = this.#valueOf(column, ({ name }) => quoteIdentifier(name))!;
        // PostgreSQL refuses the conversion itself for a column that a view uses.
        const sql = `UPDATE ${table} SET ${quoteIdentifier(column.name)} = ${then.sql}`;
        if (isDone(sql) || at.every((one) => repeated.has(one))) return [];
        const isOther = `(${value.sql})::${column.type}::text IS DISTINCT FROM ${nameOf(old)}::text`;
        return {
          at,
          rows: `${production.tableNow(table)} WHERE ${isOther}`,
          text: describeStatement(sql),
        };
      });
      const former = formerChanges.filter(
        (one) => !repeated.has(one.at) && (isOfTable(one) || this.#fillsSuccessor(one)),
      );
      const gone = former.flatMap((one) => this.#findDropped(one));
      return [...anew, ...describeFormer(former, production.tableNow(table), gone)];
    });
    const statements = this.#findOrigins().flatMap(([origin, notes]) =>
      notes.flatMap((one) => {
        // The others only tell what it needs.
        if (one.identity !== notes[0]!.identity || repeated.has(one.at)) return [];
        const gone = notes.flatMap((note) => this.#findDropped(note));
        const text = this.#describe(one, gone, explained);
        const at = notes.map((note) => note.at);
        const rows = this.#findRowsToChange(one, production) ?? production.tableNow(origin);
        return text === undefined ? [] : { at, rows, text, isTooLate: gone.length > 0 };
      }),
    );
    return [...counters, ...tables, ...statements].toSorted((a, b) =>
      a.at[0]! < b.at[0]! ? -1 : 1,
    );
  }

  /** Returns the notes of each statement that concerns rows of production, with the table that has these. */
  #findOrigins(): [string, NotedChange[]][] {
    // A new table may have got its rows from there.
    const filled = new Map<string, string>();
    return [...this.#statements.values()].flatMap((notes) => {
      const names = notes.map((one) => this.#names.get(one));
      const origin =
        names.find((name) => name && this.#old.has(idOf({ kind: "table", target: name }))) ??
        notes.map(({ identity }) => filled.get(identity)).find(Boolean);
      if (!origin || notes.some((one) => this.#isInVain(one))) return [];
      for (const { identity } of notes) filled.set(identity, filled.get(identity) ?? origin);
      return [[origin, notes]];
    });
  }

  /** Whether a statement has filled a table that is gone, such as a backup, and no other one has used it. */
  #isInVain(note: NotedChange): boolean {
    const isFilled = !isOfTable(note) && note.change.read.length === 0;
    if (!isFilled || !this.#gone.has(note) || this.#names.has(note)) return false;
    return [...this.#statements].every(
      ([sql, notes]) =>
        sql === note.change.sql || notes.every(({ identity }) => identity !== note.identity),
    );
  }

  #losesLabels(type: string): boolean {
    const [before, after] = [this.#old, this.#next].map((catalog) =>
      catalog.get(idOf({ kind: "enum", target: enumTarget(type) })),
    );
    if (before?.kind !== "enum" || after?.kind !== "enum") return false;
    return before.labels.some((label) => !after.labels.includes(label));
  }

  /**
   * `gone` is what the statement has read and the migration drops. `known` are the columns of which the
   * migration and other notes tell how they were calculated.
   */
  #describe(note: NotedChange, gone: string[], known: Set<Column>) {
    const { sql, conversions, filled, isGeneral } = note.change;
    const table = this.#names.get(note) ?? "";
    if (this.#fillsSuccessor(note)) return undefined;
    // Cents that stay integers, for example: the schema shows nothing of it.
    const keepsType = ({ column, using }: (typeof conversions)[number]) => {
      const { place, old, next } = this.#find(note, column);
      const types = [old?.type, next?.type];
      const isKnown = next !== undefined && known.has(next);
      return using !== null && !isKnown && types.every((type) => type === place![2]);
    };
    const isLeft = ({ column }: (typeof filled)[number]) => {
      const { place, next } = this.#find(note, column);
      return next !== undefined && !(known.has(next) && !this.#originOf(table, place!));
    };
    const isVisible = conversions.length > 0 && !conversions.some(keepsType);
    const isOver = filled.length > 0 && !filled.some(isLeft);
    const added = filled.flatMap(({ column }) => {
      const { next, old } = this.#find(note, column);
      return next && !old ? next : [];
    });
    const [isOld, isKept] = [this.#old, this.#next].map((catalog) =>
      catalog.has(idOf({ kind: "table", target: table })),
    );
    const isNeeded =
      isGeneral ||
      added.length > 0 ||
      (isKept && !isOld) ||
      (filled.length > 0 && !this.#isAboutExamples(note, table));
    if (isVisible || isOver || !isNeeded) return undefined;

    const hasDefault = added.some(
      ({ target, valueBefore }) => valueBefore ?? this.#next.has(idOf({ kind: "default", target })),
    );
    const isEmpty = `will ${hasDefault ? "have only the default" : "be empty"} in production`;
    return describeStatement(
      sql,
      added.length > 0
        ? `${listOf(added.map(({ name }) => quoteIdentifier(name)))} of ${table.replace('"public".', "")} ${isEmpty}. A migration does not repeat the statement that has filled the rows of development:`
        : undefined,
      gone.length > 0 ? describeGone(gone, "run the statement in production") : undefined,
    );
  }

  /** Whether an update chooses rows by their numbers, which belong to other rows in production. */
  #isAboutExamples({ change }: NotedChange, table: string): boolean {
    const keys = new Set(
      [...this.#next.values()].flatMap((one) => {
        const unique = one.kind === "constraint" || one.kind === "index" ? one.uniqueness : null;
        return unique?.table === table ? unique.keys : [];
      }),
    );
    return change.read.some((name) => {
      const column = this.#next.get(columnId(table, name));
      const isNumber = column?.kind === "column" && /^(\w*int\w*|uuid)$/.test(column.type);
      return /(^|_)id$/i.test(name) || (isNumber && keys.has(name));
    });
  }

  /** Returns the rows of production that an update of certain rows would still change, for a FROM clause. */
  #findRowsToChange(note: NotedChange, production: MigratedRows): string | undefined {
    const { isGeneral, filled } = note.change;
    const table = this.#names.get(note) ?? "";
    const index = this.#changesOf(table).indexOf(note);
    if (isGeneral || index < 0) return undefined;
    const nameOf: NameOf = (column) => {
      const next = this.#next.get(idOf(column));
      return next?.kind === "column"
        ? production.valueAfter(column, next)
        : production.columnNow(column);
    };
    const changed = filled.map(({ column: name, value }) => {
      const { place, old, next } = this.#find(note, name);
      if (!place || !next || !old || !value) return undefined;
      // The migration replaces the labels that an enum no longer has.
      if (this.#losesLabels(next.type)) return "false";
      const after = this.#evaluate(index, next, place, { using: value }, nameOf);
      return after && `(${after.sql})::text IS DISTINCT FROM (${nameOf(old)})::text`;
    });
    return changed.length > 0 && changed.every(Boolean)
      ? `${production.tableNow(table)} WHERE ${changed.join(" OR ")}`
      : undefined;
  }

  /** Whether the rows of a table went to the one that has its name now. `describeFormer` tells of that. */
  #fillsSuccessor(note: NotedChange): boolean {
    const notes = this.#statements.get(note.change.sql) ?? [];
    const isSuccessor = (one: NotedChange) =>
      !this.#gone.has(one) && this.#names.get(one) === this.#names.get(note);
    // Older notes are of one table alone.
    const isAlone = notes.every(({ identity }) => identity === note.identity);
    return this.#gone.has(note) && !isOfTable(note) && (isAlone || notes.some(isSuccessor));
  }

  /** Returns a column as it was then, with what it is now, and what production has of it. */
  #find(note: NotedChange, name: string) {
    const table = this.#names.get(note) ?? "";
    const place = note.columns.find(([, other]) => other === name);
    const next = this.#gone.has(note)
      ? undefined
      : this.#columnsOf(this.#next, table).find((one) => one.position === place?.[0]);
    const old = this.#old.get(columnId(table, next?.name ?? name));
    return { place, next, old: old?.kind === "column" ? old : undefined };
  }

  /** Returns what a statement has read of a table, and the migration takes from production. */
  #findDropped(note: NotedChange): string[] {
    const table = this.#names.get(note) ?? "";
    if (!this.#old.has(idOf({ kind: "table", target: table }))) return [];
    if (!this.#next.has(idOf({ kind: "table", target: table })))
      return [table.replace('"public".', "")];
    const { read } = note.change;
    const names = read.includes("*") ? note.columns.map(([, name]) => name) : read;
    const isDropped = (name: string) => {
      const { next, old } = this.#find(note, name);
      return old && !next && !this.#next.has(columnId(table, name));
    };
    return names.filter(isDropped).map(quoteIdentifier);
  }
}

/** Whether it changes rows of the noted table itself. Others tell where its rows go. */
const isOfTable = ({ change }: NotedChange) =>
  change.sql === "" || change.filled.length + change.conversions.length > 0;

/**
 * A table may be changed by filling a new one from it, which then gets its name. Tells what has
 * happened to the values on that way.
 */
function describeFormer(changes: NotedChange[], rows: string, gone: string[]): LeftOutChange[] {
  const copies = changes.filter((one) => !isOfTable(one)).map(({ at }) => at);
  if (copies.length === 0) return [];
  return changes.flatMap(({ at, change }) => {
    const { sql, isGeneral, calculates, filled, conversions } = change;
    const isConverted = conversions.some(({ using }) => using !== null);
    if (!calculates && !isConverted && !(isGeneral && filled.length > 0)) return [];
    const isTooLate = calculates && gone.length > 0;
    const advice = isTooLate
      ? describeGone(gone, "change the rows of production with an UPDATE")
      : "If the rows of production need the same values, change them there with an UPDATE after the migration.";
    const after = calculates
      ? `It has filled a new table, which has taken the place of the former one. ${advice}`
      : undefined;
    return { at: [at, ...copies], rows, text: describeStatement(sql, undefined, after), isTooLate };
  });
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

const listOf = (names: string[]) => [...new Set(names)].join(", ");

const describeGone = (names: string[], step: string) =>
  `It needs ${listOf(names)}, which this migration drops with all values. To keep them, add that to development again, migrate, ${step}, and drop it after that.`;

const describeStatement = (
  sql: string,
  before = "A migration does not repeat this statement, which has changed rows of development:",
  after = "If the rows of production need it too, run it there after the migration, but before you publish the new code: it would also change the rows that this saves.",
) => [before, sql, after].join("\n");

const describeCounter = (sql: string) =>
  describeStatement(
    sql,
    "Production goes on counting from its own number. A migration does not repeat this statement:",
    "If production is to go on from there too, run it there after the migration.",
  );
