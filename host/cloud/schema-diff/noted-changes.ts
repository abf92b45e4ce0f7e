import type { Catalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, tablesOf } from "./catalog/rows.ts";
import type { NotedChange } from "./data-changes.ts";
import { type KnownNames, knownPositions } from "./last-migration.ts";
import type { Column } from "./model.ts";
import { columnId, idOf, qualifiedName, quoteIdentifier } from "./names.ts";
import type { ProductionRows } from "./production-rows.ts";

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
}

/** Position, name and type of a column at some time. */
type Place = NotedChange["columns"][number];
type NameOf = (column: Column) => string;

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

/** What development has done to the rows of the tables that both databases have. */
export class NotedChanges {
  readonly #tables: Map<string, ChangedTable>;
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
    const present = new Set(tablesOf(nextRows).map(({ identity }) => identity));
    const gone = changes.filter(({ identity }) => !present.has(identity));
    const identities = new Map(
      tablesOf(oldRows).map((one) => [qualifiedName(one.schema, one.name), one.identity]),
    );
    this.#tables = new Map(
      tablesOf(nextRows).map(({ schema, name, identity }) => {
        const table = qualifiedName(schema, name);
        const positionInProduction = knownPositions(identities.get(table), identity, names);
        const last = names.desired.find((one) => one.name === table)?.identity;
        const formerChanges = gone.filter(
          ({ change, ...one }) =>
            one.identity === (last ?? identities.get(table)) ||
            `.${table}`.endsWith(`.${change.table}`),
        );
        const own = byIdentity.get(identity) ?? [];
        return [table, { changes: own, formerChanges, positionInProduction }];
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
      // It left production's type, so `leftOut` told the user to run it there, and he may have done so.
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

  /** Returns what a migration leaves out, without what somebody has done in production since. */
  leftOut(
    production: Pick<ProductionRows, "columnNow" | "tableNow">,
    done: NotedChange[] = [],
  ): LeftOutChange[] {
    const isDone = (sql: string) => done.some(({ change }) => change.sql === sql);
    const nameOf: NameOf = (column) => production.columnNow(column);
    const counters = this.#counters.flatMap(([target, { at, change }]) => {
      // To go back there would give numbers once more.
      const rows = `${production.tableNow(target)} WHERE last_value < ${change.counter}`;
      const isThere = this.#old.has(idOf({ kind: "sequence", target }));
      return isThere ? { at: [at], rows, text: describeCounter(change.sql) } : [];
    });
    const tables = [...this.#tables].flatMap(([table, { changes, formerChanges }]) => {
      const before = this.#columnsOf(this.#old, table);
      const after = this.#columnsOf(this.#next, table);
      if (!this.#old.has(idOf({ kind: "table", target: table }))) return [];
      const repeated = findRepeated([...formerChanges, ...changes], done);
      const at = changes.map((one) => one.at);

      // The schema does not show what was calculated and has its former type.
      const explained = new Set<number>();
      const anew = after.flatMap((column) => {
        const old = before.find(({ name }) => name === column.name);
        if (!old) return [];
        const value = this.#valueOf(column, nameOf);
        if (value) explained.add(column.position);
        if (!value || value.isPlain || old.type !== column.type) return [];
        // An enum without them is made anew, and the column converted with it.
        if (this.#losesLabels(column.type)) return [];
        const then = this.#valueOf(column, ({ name }) => quoteIdentifier(name))!;
        const sql = `ALTER TABLE ${table} ALTER COLUMN ${quoteIdentifier(column.name)} TYPE ${column.type} USING ${then.sql}`;
        if (isDone(sql) || at.every((one) => repeated.has(one))) return [];
        const isOther = `(${value.sql})::${column.type}::text IS DISTINCT FROM ${nameOf(old)}::text`;
        return {
          at,
          rows: `${production.tableNow(table)} WHERE ${isOther}`,
          text: describeStatement(sql),
        };
      });
      const others = changes.flatMap((one) => {
        const text = repeated.has(one.at) ? undefined : this.#describe(one, table, explained);
        return text === undefined ? [] : { at: [one.at], rows: production.tableNow(table), text };
      });
      const former = formerChanges.filter((one) => !repeated.has(one.at));
      return [...anew, ...others, ...describeFormer(former, production.tableNow(table))];
    });
    return [...counters, ...tables];
  }

  #losesLabels(type: string): boolean {
    const [before, after] = [this.#old, this.#next].map((catalog) =>
      catalog.get(idOf({ kind: "enum", target: enumTarget(type) })),
    );
    if (before?.kind !== "enum" || after?.kind !== "enum") return false;
    return before.labels.some((label) => !after.labels.includes(label));
  }

  /** `known` are the columns of which the migration and other notes tell how they were calculated. */
  #describe({ change, columns }: NotedChange, table: string, known: Set<number>) {
    const { sql, conversions, filled, read, isGeneral } = change;
    const find = (name: string) => {
      const place = columns.find(([, other]) => other === name);
      const next = this.#columnsOf(this.#next, table).find((one) => one.position === place?.[0]);
      const old = this.#old.get(columnId(table, next?.name ?? name));
      return { place, next, old: old?.kind === "column" ? old : undefined };
    };
    // Cents that stay integers, for example: the schema shows nothing of it.
    const keepsType = ({ column, using }: (typeof conversions)[number]) => {
      const { place, old, next } = find(column);
      const types = [old?.type, next?.type];
      return using !== null && !known.has(place![0]) && types.every((type) => type === place![2]);
    };
    const isLeft = ({ column }: (typeof filled)[number]) => {
      const { place, next } = find(column);
      const isRepeated = place && known.has(place[0]) && !this.#originOf(table, place);
      return next !== undefined && !isRepeated;
    };
    const isVisible = conversions.length > 0 && !conversions.some(keepsType);
    const isOver = filled.length > 0 && !filled.some(isLeft);
    const added = filled.flatMap(({ column }) => {
      const { next, old } = find(column);
      return next && !old ? next : [];
    });
    if (isVisible || isOver || (added.length === 0 && !isGeneral)) return undefined;

    const isKept = (name: string) => find(name).next ?? this.#next.has(columnId(table, name));
    const gone = read.filter((name) => find(name).old && !isKept(name));
    const list = (names: string[]) => [...new Set(names)].map(quoteIdentifier).join(", ");
    const hasDefault = added.some(
      ({ target, valueBefore }) => valueBefore ?? this.#next.has(idOf({ kind: "default", target })),
    );
    const isEmpty = `will ${hasDefault ? "have only the default" : "be empty"} in production`;
    return describeStatement(
      sql,
      added.length > 0
        ? `${list(added.map(({ name }) => name))} of ${table.replace('"public".', "")} ${isEmpty}. A migration does not repeat the statement that has filled the rows of development:`
        : undefined,
      gone.length > 0
        ? `It needs ${list(gone)}, which this migration drops with all values. To keep them, add that column to development again, migrate, run the statement in production, and drop the column after that.`
        : undefined,
    );
  }
}

/**
 * A table may be changed by filling a new one from it, which then gets its name. Tells what has
 * happened to the values on that way.
 */
function describeFormer(changes: NotedChange[], rows: string): LeftOutChange[] {
  const isCopy = ({ change }: NotedChange) =>
    change.sql !== "" && change.filled.length === 0 && change.conversions.length === 0;
  const copies = changes.filter(isCopy).map(({ at }) => at);
  if (copies.length === 0) return [];
  return changes.flatMap(({ at, change }) => {
    const { sql, isGeneral, calculates, filled, conversions } = change;
    const isConverted = conversions.some(({ using }) => using !== null);
    if (!calculates && !isConverted && !(isGeneral && filled.length > 0)) return [];
    const after = calculates
      ? "It has filled a new table, which has taken the place of the former one. If the rows of production need the same values, change them there with an UPDATE after the migration."
      : undefined;
    return { at: [at, ...copies], rows, text: describeStatement(sql, undefined, after) };
  });
}

/** Returns when the changes were noted that were made in production, too, after development. */
function findRepeated(changes: NotedChange[], done: NotedChange[]): Set<string> {
  const repeated = new Set<string>();
  for (const { at, change } of done) {
    const same = changes.find(
      (one) => one.change.sql === change.sql && one.at < at && !repeated.has(one.at),
    );
    if (same) repeated.add(same.at);
  }
  return repeated;
}

const describeStatement = (
  sql: string,
  before = "A migration does not repeat this statement, which has changed rows of development:",
  after = "If the rows of production need it too, run it there after the migration.",
) => [before, sql.length > 500 ? `${sql.slice(0, 500)} …` : sql, after].join("\n");

const describeCounter = (sql: string) =>
  describeStatement(
    sql,
    "Production goes on counting from its own number. A migration does not repeat this statement:",
    "If production is to go on from there too, run it there after the migration.",
  );
