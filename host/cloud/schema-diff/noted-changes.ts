import type { Catalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, tablesOf } from "./catalog/rows.ts";
import { join } from "../sql/data-changes.ts";
import type { NotedChange } from "./data-changes.ts";
import { type KnownNames, knownPositions } from "./last-migration.ts";
import type { Column, Constraint } from "./model.ts";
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
/** What sets a column: texts and, between them, the names of columns. */
type Setter = NotedChange["change"]["filled"][number];

type MigratedRows = Pick<ProductionRows, "columnNow" | "tableNow">;

/** How an expression reads the columns that production already has. */
interface Reading {
  nameOf: NameOf;
  /** With what updates have made of them. Those may be meant for the rows of development alone. */
  isUpdated?: boolean;
  /** Before the migration drops or converts anything. */
  isEarly?: boolean;
  /** Tells whether production has one row, which then is the one that an update has chosen by its number. */
  isOnlyRow?: string;
}

/** What was found out for one expression. */
interface Search extends Reading {
  /** By the number of changes and the position of the column. */
  found: Map<string, Value | undefined>;
  isTooLong: boolean;
}

/** An update may name its column several times, and so may the one before. */
const maxLength = 20_000;

/** What stands against running a statement in production after the migration. */
interface Obstacles {
  /** What it has read, and the migration drops. */
  gone: string[];
  /** What it has used, and later got another name or type. */
  changed: string[];
  /** It runs there, but only before the migration. */
  runsBefore: boolean;
}

/** A column of production that is read or changed during the migration or after it. What came after that has to wait. */
interface LaterUse {
  id: string;
  isChanged: boolean;
  at: string;
}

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

const ownName: NameOf = ({ name }) => quoteIdentifier(name);

/** What development has done to rows that production may have, too. */
export class NotedChanges {
  readonly #tables: Map<string, ChangedTable>;
  /** By their SQL. A statement has a note for each of its tables, and again for each time that it has run. */
  readonly #statements: Map<string, NotedChange[]>;
  /** How the present schemas call the noted tables. */
  readonly #names: Map<NotedChange, string>;
  /** Those of tables that development no longer has. */
  readonly #gone: Set<NotedChange>;
  /** Those that tell single rows apart, as by an address. */
  readonly #single: Set<NotedChange>;
  /** Those that choose rows by numbers, which belong to other rows in production. */
  readonly #examples: Set<NotedChange>;
  /** By their ids, columns that refer to rows of other tables, and whether production gets such a table only now. */
  readonly #references: Map<string, boolean>;
  /** By the names of the sequences. */
  readonly #counters: [string, NotedChange][];
  /** New columns in which production gets what development has given all of its rows. */
  readonly #constants = new Set<Column>();
  /** Those in which it gets what development has calculated from others, with the ids of these. */
  readonly #calculated = new Map<Column, string[]>();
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
    const unique = new Set(
      [...next.values()].flatMap((one) => {
        const own = one.kind === "constraint" || one.kind === "index" ? one.uniqueness : null;
        const [key = "", ...others] = own?.keys ?? [];
        // The server writes only such names in quotes that need some.
        const name = key.replace(/^"(.*)"$/, "$1").replaceAll('""', '"');
        return own && others.length === 0 ? columnId(own.table, name) : [];
      }),
    );
    const isId = (name: string) => /(^|_)id$/i.test(name) || /[a-z]I[dD]$/.test(name);
    this.#references = new Map([
      ...[...next].flatMap(([id, one]): [string, boolean][] =>
        one.kind === "column" && isId(one.name) && !unique.has(id) ? [[id, false]] : [],
      ),
      ...[...next.values()].flatMap((one) => {
        const key = one.kind === "constraint" ? one.foreignKey : null;
        const isNew = key !== null && !old.has(idOf({ kind: "table", target: key.foreignTable }));
        return (key?.columns ?? []).map((name): [string, boolean] => [
          columnId((one as Constraint).table, name),
          isNew,
        ]);
      }),
    ]);
    const findUnique = (note: NotedChange, columns: string[]) =>
      columns.flatMap((name) => {
        const id = columnId(this.#names.get(note) ?? "", name);
        const column = next.get(id);
        const type = column?.kind === "column" ? column.type : "";
        return isId(name) || unique.has(id) ? { name, type } : [];
      });
    this.#single = new Set(
      changes.filter((note) => {
        const { keys, compared, filled } = note.change;
        // Where a column that it fills was still empty, for example, it means all such rows.
        const isOther = (name: string) => filled.every(({ column }) => column !== name);
        return findUnique(note, [...keys, ...compared].filter(isOther)).length > 0;
      }),
    );
    this.#examples = new Set(
      changes.filter((note) =>
        findUnique(note, note.change.keys).some(
          ({ name, type }) => isId(name) || /^(\w*int\w*|uuid)$/.test(type),
        ),
      ),
    );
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
   * Returns what the updates of development have made of a column that both databases have. It tells what
   * to do with values of production that the column no longer takes, and with no others.
   */
  replacementOf(column: Column, nameOf: NameOf): string | undefined {
    return this.#updateOf(column, { nameOf })?.after;
  }

  /** Returns what a column held after its last update, and what it would have held without any. */
  #updateOf(column: Column, reading: Reading): { before: string; after: string } | undefined {
    const changes = this.#changesOf(column.table);
    const find = ({ columns }: NotedChange) =>
      columns.find(([position]) => position === column.position);
    const last = changes.findLastIndex((one) =>
      one.change.filled.some((filled) => filled.column === find(one)?.[1] && filled.using),
    );
    const place = last < 0 ? undefined : find(changes[last]!);
    if (!place || !this.#originOf(column.table, place)) return undefined;
    const [before, after] = [false, true].map(
      (isUpdated) => this.#valueAt(last + 1, column, place, { ...reading, isUpdated })?.sql,
    );
    return before && after && before !== after ? { before, after } : undefined;
  }

  /** Returns the updates by which development may have made its rows, or one column of them, fit a new rule. */
  updatesOf(table: string, column?: Column): string[] {
    return [...new Set(this.#findUpdates(table, column).map(({ change }) => change.sql))];
  }

  /** Whether those of a table would do the same to production's rows, as they are before the migration. */
  updatesSuitNow(table: string, production: MigratedRows): boolean {
    return this.#runsNow(this.#findUpdates(table), production);
  }

  #findUpdates(table: string, column?: Column): NotedChange[] {
    return this.#changesOf(table).filter(
      (note) =>
        note.change.filled.some(
          (one) => !column || this.#find(note, one.column).next?.name === column.name,
        ) && !this.#examples.has(note),
    );
  }

  #changesOf(table: string): NotedChange[] {
    return this.#tables.get(table)?.changes ?? [];
  }

  #valueOf(column: Column, nameOf: NameOf): Value | undefined {
    const { table, position, name, type } = column;
    const place: Place = [position, name, type];
    let readsOld = this.#originOf(table, place) !== undefined;
    const value = this.#valueAt(this.#changesOf(table).length, column, place, {
      nameOf(one) {
        readsOld ||= one.name === name;
        return nameOf(one);
      },
    });
    // One that was added with the name of another, and not filled from it, may be another thing.
    return readsOld ? value : undefined;
  }

  /**
   * Returns development's catalog with what the rows of production get in new columns, unless it is the default.
   * That is what development has given all of its rows, or had in them at first. `canRun` says whether an
   * expression is still right there: what it needs may be gone, or have another name.
   *
   * What was calculated from other columns comes later, by `calculationOf`.
   */
  async withFirstValues(canRun: (sql: string) => Promise<boolean>): Promise<Catalog> {
    const next = new Map(this.#next);
    for (const [id, column] of this.#next) {
      if (column.kind !== "column" || this.#old.has(id)) continue;
      const isOfOldTable = this.#old.has(idOf({ kind: "table", target: column.table }));
      if (!isOfOldTable || column.generated !== null || column.identity) continue;
      const { sql: calculation, read } = this.#calculate(column, ownName);
      const row = read.map((one) => `NULL::${one.type} AS ${ownName(one)}`).join(", ");
      if (calculation && (await canRun(`${calculation} FROM (SELECT ${row} OFFSET 0) AS row`))) {
        this.#calculated.set(column, read.map(idOf));
        continue;
      }
      const byDefault = this.#defaultOf(column) ?? "NULL";
      const constant = this.#constantOf(column);
      for (const value of [constant, this.#firstValueOf(column)]) {
        if (!value) continue;
        const isEmpty = value.sql === "NULL";
        const isDefault = value.sql === byDefault || (isEmpty && column.isRequired);
        const sql = isEmpty ? value.sql : castTo(column.type, value);
        if (!isDefault && !(await canRun(sql))) continue;
        if (value === constant) this.#constants.add(column);
        next.set(id, { ...column, valueBefore: isDefault ? null : sql });
        break;
      }
    }
    return next;
  }

  /** Returns what development has given all rows in a new column, whatever else they hold. */
  #constantOf(column: Column): Value | undefined {
    const { table, position, name, type } = column;
    let readsRow = false;
    const value = this.#valueAt(this.#changesOf(table).length, column, [position, name, type], {
      nameOf() {
        readsRow = true;
        return "";
      },
    });
    return readsRow ? undefined : value;
  }

  /** Returns what production gets in a new column after that is there, and before others are dropped or converted. */
  calculationOf(column: Column, nameOf: NameOf): string | undefined {
    return this.#calculated.has(column) ? this.#calculate(column, nameOf).sql : undefined;
  }

  /** Returns the ids of the columns that `calculationOf` reads. */
  sourcesOf(column: Column): string[] {
    return this.#calculated.get(column) ?? [];
  }

  #calculate(column: Column, nameOf: NameOf): { sql?: string; read: Column[] } {
    const { table, position, name, type } = column;
    const read = new Set<Column>();
    const [value, updated] = [false, true].map((isUpdated) =>
      this.#valueAt(this.#changesOf(table).length, column, [position, name, type], {
        nameOf(one) {
          read.add(one);
          return nameOf(one);
        },
        isUpdated,
        isEarly: true,
      }),
    );
    // What it reads was changed before, and production's was not. Only the user knows whether that was to
    // tidy up, or to hide the customers' addresses from development.
    if (value?.sql !== updated?.sql) return { read: [] };
    // A generated one may be made anew, and be there only afterwards.
    const isThere = [...read].every(({ generated }) => generated === null);
    const sql = value && read.size > 0 && isThere ? castTo(type, value) : undefined;
    return { sql, read: [...read] };
  }

  #defaultOf({ target }: Column): string | undefined {
    const byDefault = this.#next.get(idOf({ kind: "default", target }));
    return byDefault?.kind === "default" ? byDefault.expression : undefined;
  }

  /** Returns what the rows had in a new column from the start. Its default may be another one by now. */
  #firstValueOf(column: Column): Value | undefined {
    const { table, position, valueBefore } = column;
    // What the server still knows has today's name, if it is a label.
    if (valueBefore !== null) return { sql: valueBefore, type: column.type, isPlain: false };
    return this.#firstValueAt(table, position, this.#defaultOf(column) ?? null);
  }

  #firstValueAt(table: string, position: number, byDefault: string | null): Value | undefined {
    const isNoted = ({ change }: NotedChange) => position in change.firstDefaults;
    const note = this.#changesOf(table).find(isNoted);
    const first = note?.change.firstDefaults[position];
    if (!first && byDefault !== null) return undefined;
    if (!first || first.default === null || first.default === byDefault)
      return { sql: first?.default ?? "NULL", isPlain: false };
    const type = note?.columns.find(([place]) => place === position)?.[2];
    // Without a value, it is calculated for each row.
    return first.value === null
      ? undefined
      : { sql: `${quoteLiteral(first.value)}::${type}`, type, isPlain: false };
  }

  #valueAt(end: number, target: Column, place: Place, reading: Reading): Value | undefined {
    const search = { ...reading, found: new Map(), isTooLong: false };
    const value = this.#valueBefore(end, target, place, search);
    return search.isTooLong ? undefined : value;
  }

  #valueBefore(end: number, target: Column, place: Place, search: Search): Value | undefined {
    const key = `${end} ${place[0]}`;
    if (!search.found.has(key))
      search.found.set(key, this.#findValueBefore(end, target, place, search));
    return search.found.get(key);
  }

  /** Returns what a column held before a change, where the values of `target` come from it. */
  #findValueBefore(end: number, target: Column, place: Place, reading: Search): Value | undefined {
    const { table } = target;
    const changes = this.#changesOf(table);
    const [position, , type] = place;
    const origin = this.#originOf(table, place);
    const placeAt = (index: number) => changes[index]?.columns.find(([one]) => one === position);
    const setterAt = (index: number): Setter | undefined => {
      const note = changes[index]!;
      const isOwn = ({ column }: Setter) => column === placeAt(index)?.[1];
      const update = note.change.filled.find(isOwn);
      if (!update) return note.change.conversions.find(isOwn);
      const { column, using } = update;
      if (!origin) {
        const isExample = this.#single.has(note) || this.#namesRows(table, position, using);
        return { column, using: isExample ? null : using };
      }
      if (!reading.isUpdated || !using) return undefined;
      if (!this.#examples.has(note)) return update;
      const { isOnlyRow } = reading;
      const first = `CASE WHEN ${isOnlyRow} THEN `;
      return isOnlyRow
        ? { column, using: join([first], using, [" ELSE ", column, " END"]) }
        : undefined;
    };
    const last = changes.findLastIndex((_, index) => index < end && setterAt(index));
    if (last >= 0) {
      const isConversion = changes[last]!.change.conversions.length > 0;
      // With another type by then, it was converted once more, and nobody has noted how.
      const isKnown = this.#isSameType(placeAt(isConversion ? last + 1 : last)?.[2], type);
      const value =
        isKnown && this.#evaluate(last, target, placeAt(last)!, setterAt(last)!, reading);
      if (value) return value;
    } else if (!origin) {
      const column = this.#columnsOf(this.#next, table).find((one) => one.position === position);
      return column ? this.#firstValueOf(column) : this.#firstValueAt(table, position, null);
    }
    // Production may have been converted by hand, up to this point.
    if (!origin || !this.#isSameType(type, origin.type)) return undefined;
    // Another column may be gone, or have another type, before this one is converted.
    const kept = this.#next.get(idOf(origin));
    const isThere =
      reading.isEarly ||
      origin.name === target.name ||
      (kept?.kind === "column" && kept.type === type);
    return isThere ? { sql: reading.nameOf(origin), type, isPlain: true } : undefined;
  }

  /** Whether an update refers to certain rows, as by `owner_id = 5`. In production these are others, or missing. */
  #namesRows(table: string, position: number, using: Setter["using"]): boolean {
    const column = this.#columnsOf(this.#next, table).find((one) => one.position === position);
    const isTableNew = column && this.#references.get(idOf(column));
    const isGiven = using?.some((part, index) => index % 2 === 0 && /['\d]/.test(part)) ?? false;
    return isTableNew === true || (isTableNew === false && isGiven);
  }

  /**
   * An enum is replaced by a new one, and one of the two is renamed for that. Nobody notes a new name, but
   * then no type has the noted one any more.
   */
  #isSameType(noted: string | undefined, type: string): boolean {
    if (noted === type) return true;
    return noted !== undefined && this.#isEnum(type) && isUserType(noted) && !this.#isEnum(noted);
  }

  #isEnum(type: string): boolean {
    return [this.#old, this.#next].some((catalog) => this.#labelsOf(catalog, type));
  }

  /** Returns what a change has made of a column. */
  #evaluate(
    index: number,
    target: Column,
    place: Place,
    { using }: Setter,
    reading: Search,
  ): Value | undefined {
    const { change, columns } = this.#changesOf(target.table)[index]!;
    const typeAfter = this.#changesOf(target.table)[index + 1]?.columns.find(
      ([position]) => position === place[0],
    )?.[2];
    if (using === null) {
      // Other rows have decided on the values of an update.
      const value =
        change.filled.length > 0 ? undefined : this.#valueBefore(index, target, place, reading);
      if (!value || value.isPlain || value.sql === "NULL") return value;
      const sql = castTo(place[2], value);
      // Some types are reached by a cast alone, such as a number from a text. One to a text would cut it off.
      const needsCast = typeAfter === target.type && !typeAfter.startsWith("character");
      return { sql: needsCast ? `(${sql})::${typeAfter}` : sql, isPlain: false };
    }
    const isRenamed = typeAfter !== target.type && this.#isSameType(typeAfter, target.type);
    const parts = using.map((part, number) => {
      if (number % 2 === 0) return isRenamed ? renameType(part, typeAfter!, target.type) : part;
      const read = columns.find(([, name]) => name === part);
      const value = read && this.#valueBefore(index, target, read, reading);
      // The labels of an enum are texts, too, and its name may be another one by then.
      return value && (this.#isEnum(read[2]) ? value.sql : castTo(read[2], value));
    });
    const sql = parts.join("");
    reading.isTooLong ||= sql.length > maxLength;
    return reading.isTooLong || parts.includes(undefined) ? undefined : { sql, isPlain: false };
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
    const explained = new Set([...this.#constants, ...this.#calculated.keys()]);
    const later: LaterUse[] = [...this.#calculated.values()].flatMap((sources) =>
      sources.map((id) => ({ id, isChanged: false, at: "" })),
    );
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
        if (!value && old.type === column.type)
          return this.#describeReplaced(old, column, production);
        if (!value || value.isPlain || old.type !== column.type) return [];
        // An enum without them is made anew, and the column converted with it.
        if (this.#losesLabels(column.type)) return [];
        const then = this.#valueOf(column, ({ name }) => quoteIdentifier(name))!;
        // PostgreSQL refuses the conversion itself for a column that a view uses.
        const sql = `UPDATE ${table} SET ${quoteIdentifier(column.name)} = ${then.sql}`;
        if (isDone(sql) || at.every((one) => repeated.has(one))) return [];
        const isOther = `(${value.sql})::${column.type}::text IS DISTINCT FROM ${nameOf(old)}::text`;
        const { position, name, type } = column;
        const isConverted = this.#originOf(table, [position, name, type]) !== undefined;
        const own = changes.find((one) =>
          one.change[isConverted ? "conversions" : "filled"].some(
            (setter) => setter.using && isAt(one, setter.column, position),
          ),
        );
        const since = own?.at ?? at[0]!;
        later.push({ id: idOf(old), isChanged: true, at: since });
        return {
          at: [since, ...at],
          rows: `${production.tableNow(table)} WHERE ${isOther}`,
          text: describeStatement(sql),
        };
      });
      const former = formerChanges.filter(
        (one) => !repeated.has(one.at) && (isOfTable(one) || this.#fillsSuccessor(one)),
      );
      const findGone = (one: NotedChange) => this.#findDropped(one);
      return [...anew, ...describeFormer(former, production.tableNow(table), findGone)];
    });
    const statements = this.#findOrigins().flatMap(([origin, notes]) =>
      notes.flatMap((one) => {
        // The others only tell what it needs.
        if (one.identity !== notes[0]!.identity || repeated.has(one.at)) return [];
        const uses = notes.flatMap((note) => this.#usesOf(note));
        const isOvertaken = later.some(
          ({ id, isChanged, at }) =>
            at < one.at && uses.some((use) => use.id === id && (use.isChanged || isChanged)),
        );
        const runsBefore = !isOvertaken && this.#runsOnlyBefore(notes, production);
        const gone = notes.flatMap((note) => this.#findDropped(note));
        const changed = notes.flatMap((note) => this.#findChanged(note));
        const text = this.#describe(one, { gone, changed, runsBefore }, explained);
        if (text === undefined) return [];
        if (!runsBefore) later.push(...uses);
        const at = notes.map((note) => note.at);
        const rows = this.#findRowsToChange(one, production) ?? production.tableNow(origin);
        return { at, rows, text, isTooLate: runsBefore || gone.length > 0 };
      }),
    );
    return [...counters, ...tables, ...statements].toSorted((a, b) =>
      a.at[0]! < b.at[0]! ? -1 : 1,
    );
  }

  /**
   * For a column that development has dropped, and then added anew: nothing but its place tells that production
   * has the values of another one.
   */
  #describeReplaced(old: Column, next: Column, production: MigratedRows): LeftOutChange[] {
    const { changes = [], positionInProduction: find } = this.#tables.get(next.table) ?? {};
    const isOld = (position: number) => find?.(position) === old.position;
    const isThere = this.#columnsOf(this.#next, next.table).some(({ position }) => isOld(position));
    const wasThere = Array.from({ length: next.position }, (_, position) => position).some(isOld);
    const isFilled = changes.some((one) =>
      one.change.filled.some(({ column }) => this.#find(one, column).next === next),
    );
    const note = changes.find(({ change }) => next.position in change.firstDefaults);
    const first = note?.change.firstDefaults[next.position];
    // Where each row got a value of its own, so has production.
    const isOwn = first?.value === null && first.default !== null;
    if (!note || !first || isThere || !wasThere || isFilled || isOwn) return [];

    const column = quoteIdentifier(next.name);
    const value = first.value === null ? "NULL" : quoteLiteral(first.value);
    const written = `(ARRAY[${production.columnNow(old)}]::text::text[])[1]`;
    const text = describeStatement(
      `UPDATE ${next.table} SET ${column} = ${first.default ?? "NULL"}`,
      `Development has dropped ${column} of ${next.table.replace('"public".', "")} and added it anew. Production keeps the former values, which this would replace:`,
    );
    const rows = `${production.tableNow(next.table)} WHERE ${written} IS DISTINCT FROM ${value}`;
    return [{ at: [note.at], rows, text }];
  }

  /** Whether production has all that a statement names as it was then, until this migration changes it. */
  #runsOnlyBefore(notes: NotedChange[], production: MigratedRows): boolean {
    const runsLater = this.#hasAll(this.#next, notes, (note, table, [, name, type]) => {
      const { next } = this.#find(note, name);
      return isStillNamed(note, table) && next?.name === name && next.type === type;
    });
    return this.#runsNow(notes, production) && !runsLater;
  }

  #runsNow(notes: NotedChange[], production: MigratedRows): boolean {
    return this.#hasAll(this.#old, notes, (note, table, place) => {
      const origin = this.#originOf(table, place);
      return (
        isStillNamed(note, production.tableNow(table)) &&
        origin?.type === place[2] &&
        production.columnNow(origin) === quoteIdentifier(place[1]) &&
        !this.#isConvertedBefore(note, place)
      );
    });
  }

  /** With an amount that the migration is still to convert, for example, all of them would be below a limit. */
  #isConvertedBefore(note: NotedChange, [position]: Place): boolean {
    const changes = this.#changesOf(this.#names.get(note) ?? "");
    return changes
      .slice(0, Math.max(0, changes.indexOf(note)))
      .some((one) =>
        one.change.conversions.some(
          ({ column, using }) => using !== null && isAt(one, column, position),
        ),
      );
  }

  #hasAll(
    catalog: Catalog,
    notes: NotedChange[],
    isSame: (note: NotedChange, table: string, place: Place) => boolean,
  ): boolean {
    return notes.every((note) => {
      const table = this.#names.get(note) ?? "";
      const isThere = catalog.has(idOf({ kind: "table", target: table }));
      return isThere && usedPlaces(note).every((place) => isSame(note, table, place));
    });
  }

  /** Returns the columns of production that a statement reads or changes. */
  #usesOf(note: NotedChange): LaterUse[] {
    const { filled, conversions } = note.change;
    return usedPlaces(note).flatMap((place) => {
      const origin = this.#inProduction(note, place);
      const isChanged = [...filled, ...conversions].some(({ column }) => column === place[1]);
      return origin ? { id: idOf(origin), isChanged, at: note.at } : [];
    });
  }

  #inProduction(note: NotedChange, place: Place): Column | undefined {
    return this.#gone.has(note)
      ? this.#find(note, place[1]).old
      : this.#originOf(this.#names.get(note) ?? "", place);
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

  #labelsOf(catalog: Catalog, type: string): string[] | undefined {
    const object = catalog.get(idOf({ kind: "enum", target: enumTarget(type) }));
    return object?.kind === "enum" ? object.labels : undefined;
  }

  #losesLabels(type: string): boolean {
    const [before, after] = [this.#old, this.#next].map((catalog) => this.#labelsOf(catalog, type));
    return (
      before !== undefined && after !== undefined && !before.every((one) => after.includes(one))
    );
  }

  /** `known` are the columns of which the migration and other notes tell how they were calculated. */
  #describe(note: NotedChange, { gone, changed, runsBefore }: Obstacles, known: Set<Column>) {
    const { sql, conversions, filled, isGeneral } = note.change;
    const table = this.#names.get(note) ?? "";
    if (this.#fillsSuccessor(note)) return undefined;
    // Cents that stay integers, for example: the schema shows nothing of it.
    const keepsType = ({ column, using }: (typeof conversions)[number]) => {
      const { place, old, next } = this.#find(note, column);
      const types = [old?.type, next?.type];
      const isKnown = next !== undefined && known.has(next);
      const isLost = gone.length > 0 && next !== undefined;
      return using !== null && !isKnown && (isLost || types.every((type) => type === place![2]));
    };
    const isLeft = ({ column }: (typeof filled)[number]) => {
      const { place, next } = this.#find(note, column);
      return next !== undefined && !(known.has(next) && !this.#originOf(table, place!));
    };
    const isVisible = conversions.length > 0 && !conversions.some(keepsType);
    const isOver = filled.length > 0 && !filled.some(isLeft);
    const added = filled.flatMap(({ column }) => {
      const { next, old } = this.#find(note, column);
      return next && !old && !known.has(next) ? next : [];
    });
    // A new table may get the next number of its rows.
    const isNew = !this.#old.has(idOf({ kind: "table", target: table }));
    const isNeeded = isGeneral || filled.length > 0 || (isNew && !this.#gone.has(note));
    if (isVisible || isOver || !isNeeded) return undefined;

    const hasDefault = added.some(
      (column) =>
        column.isRequired ||
        (this.#firstValueOf(column)?.sql ?? this.#defaultOf(column) ?? "NULL") !== "NULL",
    );
    const isEmpty = `will ${hasDefault ? "have only the default" : "be empty"} in production`;
    return describeStatement(
      sql,
      added.length > 0
        ? `${listOf(added.map(({ name }) => quoteIdentifier(name)))} of ${table.replace('"public".', "")} ${isEmpty}. A migration does not repeat the statement that has filled the rows of development:`
        : undefined,
      runsBefore
        ? "If the rows of production need it too, run it there before this migration, which drops, renames or converts what it uses."
        : gone.length > 0
          ? describeGone(gone, "run the statement in production")
          : changed.length > 0
            ? describeChanged(changed)
            : undefined,
    );
  }

  /** Returns the rows of production that updates would still change, for a FROM clause. */
  #findRowsToChange(note: NotedChange, production: MigratedRows): string | undefined {
    const { filled } = note.change;
    const table = this.#names.get(note) ?? "";
    if (filled.length === 0 || !this.#old.has(idOf({ kind: "table", target: table })))
      return undefined;
    const rows = production.tableNow(table);
    const isOnlyRow = `(SELECT count(*) FROM (SELECT FROM ${rows} LIMIT 2) AS rows) = 1`;
    const isChosen = this.#examples.has(note) ? isOnlyRow : "true";
    const changed = filled.map(({ column: name, using }) => {
      const { next, old } = this.#find(note, name);
      // What is new has to come from somewhere.
      if (next && !old) return "true";
      const nameOf: NameOf = (column) => production.columnNow(column);
      const update = next && using && this.#updateOf(next, { nameOf, isOnlyRow });
      if (!update || !old) return isChosen;
      const { before, after } = update;
      // The migration itself replaces what a column no longer takes.
      const labels = this.#labelsOf(this.#next, next.type)?.map(quoteLiteral).join(", ");
      return [
        isChosen,
        `(${after})::text IS DISTINCT FROM (${before})::text`,
        labels && `(${before})::text = ANY (ARRAY[${labels}]::text[])`,
        next.isRequired && !old.isRequired && `(${before}) IS NOT NULL`,
      ]
        .filter(Boolean)
        .join(" AND ");
    });
    return `${rows} WHERE ${changed.join(" OR ")}`;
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

  /** Returns what a statement has used, if development gave that another name or type afterwards. */
  #findChanged(note: NotedChange): string[] {
    return usedPlaces(note).flatMap(([, name, type]) => {
      const { next } = this.#find(note, name);
      const isSame = next?.name === name && this.#isSameType(type, next.type);
      return next && !isSame ? quoteIdentifier(next.name) : [];
    });
  }

  /**
   * Returns what a statement has read of a table, and the migration takes from production, by the names that it has
   * there.
   */
  #findDropped(note: NotedChange): string[] {
    const table = this.#names.get(note) ?? "";
    if (!this.#old.has(idOf({ kind: "table", target: table }))) return [];
    if (!this.#next.has(idOf({ kind: "table", target: table })))
      return [table.replace('"public".', "")];
    const { read } = note.change;
    const names = read.includes("*") ? note.columns.map(([, name]) => name) : read;
    const changes = this.#changesOf(table);
    return names.flatMap((name) => {
      const { place, next } = this.#find(note, name);
      if (!place || next) return [];
      const origin = this.#inProduction(note, place);
      if (origin)
        return this.#next.has(columnId(table, origin.name)) ? [] : quoteIdentifier(origin.name);
      // Production never had it, but has what it was filled from.
      return changes
        .slice(0, Math.max(0, changes.indexOf(note)))
        .filter((one) => one.change.filled.some(({ column }) => isAt(one, column, place[0])))
        .flatMap((one) => this.#findDropped(one));
    });
  }
}

/** Returns the columns that a statement reads or changes, as they were then. */
function usedPlaces({ change, columns }: NotedChange): Place[] {
  const { filled, conversions, read } = change;
  const names = [...filled, ...conversions].map(({ column }) => column).concat(read);
  return columns.filter(([, name]) => names.includes(name) || read.includes("*"));
}

const isAt = ({ columns }: NotedChange, name: string, position: number) =>
  columns.some((place) => place[0] === position && place[1] === name);

/** Whether a table still has the name by which the statement called it. */
const isStillNamed = ({ change }: NotedChange, table: string) =>
  `.${table}`.endsWith(`.${change.table}`);

/** Whether it changes rows of the noted table itself. Others tell where its rows go. */
const isOfTable = ({ change }: NotedChange) =>
  change.sql === "" || change.filled.length + change.conversions.length > 0;

/**
 * A table may be changed by filling a new one from it, which then gets its name. Tells what has
 * happened to the values on that way.
 */
function describeFormer(
  changes: NotedChange[],
  rows: string,
  findGone: (change: NotedChange) => string[],
): LeftOutChange[] {
  const copies = changes.filter((one) => !isOfTable(one)).map(({ at }) => at);
  if (copies.length === 0) return [];
  return changes.flatMap((one) => {
    const { at, change } = one;
    const { sql, isGeneral, calculates, filled, conversions } = change;
    const isConverted = conversions.some(({ using }) => using !== null);
    if (!calculates && !isConverted && !(isGeneral && filled.length > 0)) return [];
    const gone = calculates ? changes.flatMap(findGone) : findGone(one);
    const isTooLate = gone.length > 0;
    const step = calculates
      ? "change the rows of production with an UPDATE"
      : "run the statement in production";
    const advice = isTooLate ? describeGone(gone, step) : undefined;
    const after = calculates
      ? `It has filled a new table, which has taken the place of the former one. ${advice ?? "If the rows of production need the same values, change them there with an UPDATE after the migration."}`
      : advice;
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

const describeChanged = (names: string[]) =>
  `Later, ${listOf(names)} got another name or type, which production gets by this migration. So the statement may fail there afterwards, or give wrong values. If the rows of production need it too, adapt it, and run it after the migration, but before you publish the new code.`;

const describeStatement = (
  sql: string,
  before = "A migration does not repeat this statement, which has changed rows of development:",
  after = "If the rows of production need it too, and you have not run it there yet, do so after the migration, but before you publish the new code: it would also change the rows that this saves.",
) => [before, sql, after].join("\n");

const describeCounter = (sql: string) =>
  describeStatement(
    sql,
    "Production goes on counting from its own number. A migration does not repeat this statement:",
    "If production is to go on from there too, run it there after the migration.",
  );
