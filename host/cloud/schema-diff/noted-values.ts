import type { Catalog } from "./catalog/read-catalog.ts";
import { type CatalogRows, tablesOf } from "./catalog/rows.ts";
import type { NotedChange } from "./data-changes.ts";
import { type KnownNames, knownPositions } from "./last-migration.ts";
import type { Column, Constraint } from "./model.ts";
import { columnId, idOf, qualifiedName, quoteIdentifier, quoteLiteral } from "./names.ts";

// What the rows of production would hold if the noted statements had run there: these are applied one after the other
// to expressions over the columns that production has. What other rows have decided on, or was meant for certain rows
// of development, is unknown, and so is all that is made of it.

/** Position, name and type of a column at some time. */
type Place = NotedChange["columns"][number];
/** What sets a column: texts and, between them, the names of columns. */
type Setter = NotedChange["change"]["filled"][number];
export type NameOf = (column: Column) => string;

export interface Value {
  /** Texts and columns of production, or null for an unknown value. */
  parts: (string | Column)[] | null;
  type: string;
  /** The notes of the statements that it comes from. Without any, the schema alone tells it. */
  by: Set<string>;
}

/** A statement may name its column several times, and so may the one before. */
const maxParts = 1_000;

const constant = /^(NULL|true|false|\(?-?[\d.]+\)?|'([^']|'')*')(::[\w ."(),[\]]+)?$/;

export const unquoted = (name: string) => name.replace(/^"(.*)"$/, "$1").replaceAll('""', '"');
const isId = (name: string) => /(^|_)id$/i.test(name) || /[a-z]I[dD]$/.test(name);

/** As PostgreSQL writes the names of types: with their schema, unless they are its own. */
const isUserType = (type: string) => /^[^ ]+\.[^ ]+$/.test(type);
const lastName = (type: string) => unquoted(type.split(".").at(-1)!);

/** A cast would cut off what is too long, which a column refuses. */
const withoutLength = (type: string) =>
  type
    .replace(/^(character varying|bit varying)\(\d+\)/, "$1")
    .replace(/^character\(\d+\)/, "bpchar");

const columnsByTable = (catalog: Catalog) =>
  Map.groupBy(
    [...catalog.values()].filter((one) => one.kind === "column"),
    ({ table }) => table,
  );

export class NotedValues {
  readonly #tables: Map<string, { notes: NotedChange[]; find: ReturnType<typeof knownPositions> }>;
  readonly #replayed = new Map<string, Map<number, Value>>();
  /** When those changes were noted that production's rows have had, too. */
  readonly #done: Set<string>;
  readonly #old: Catalog;
  readonly #next: Catalog;
  readonly #columnsBefore: Map<string, Column[]>;
  readonly #columnsAfter: Map<string, Column[]>;
  /** Production's. */
  readonly #timeSettings: string;
  /** The ids of columns in which no value is there twice. */
  readonly #unique: Set<string>;
  /** By their ids, columns by whose texts statements choose rows, and whether these are names. */
  readonly #names = new Map<string, boolean>();
  /** By their ids, columns that refer to rows of other tables, and whether production gets such a table only now. */
  readonly #references: Map<string, boolean>;

  constructor(
    changes: NotedChange[],
    done: Set<string>,
    names: KnownNames,
    [oldRows, nextRows]: [CatalogRows, CatalogRows],
    [old, next]: [Catalog, Catalog],
  ) {
    const byIdentity = Map.groupBy(changes, ({ identity }) => identity);
    const before = new Map(
      tablesOf(oldRows).map((one) => [qualifiedName(one.schema, one.name), one.identity]),
    );
    this.#tables = new Map(
      tablesOf(nextRows).map((one) => {
        const name = qualifiedName(one.schema, one.name);
        const find = knownPositions(before.get(name), one.identity, names);
        return [name, { notes: byIdentity.get(one.identity) ?? [], find }];
      }),
    );
    this.#done = done;
    this.#timeSettings = oldRows.times.settings;
    this.#old = old;
    this.#next = next;
    [this.#columnsBefore, this.#columnsAfter] = [columnsByTable(old), columnsByTable(next)];
    this.#unique = new Set(
      [...next.values()].flatMap((one) => {
        const own = one.kind === "constraint" || one.kind === "index" ? one.uniqueness : null;
        return own?.keys.length === 1 ? columnId(own.table, unquoted(own.keys[0]!)) : [];
      }),
    );
    this.#references = new Map(
      [...next.values()].flatMap((one) => {
        const key = one.kind === "constraint" ? one.foreignKey : null;
        const isNew = key !== null && !old.has(idOf({ kind: "table", target: key.foreignTable }));
        return (key?.columns ?? []).map((name): [string, boolean] => [
          columnId((one as Constraint).table, name),
          isNew,
        ]);
      }),
    );
  }

  notesOf(table: string): NotedChange[] {
    return this.#tables.get(table)?.notes ?? [];
  }

  /**
   * Returns what a column would hold. Without `isUpdated`, columns that production has keep what they hold there, until
   * they get another type: that is all that a migration repeats. Without `isNamed`, they also keep it from statements
   * for certain people and things.
   */
  valueOf({ table, position, name, type }: Column, isUpdated: boolean, isNamed = isUpdated): Value {
    const key = `${isUpdated} ${isNamed} ${table}`;
    const values = this.#replayed.get(key) ?? this.#replay(table, isUpdated, isNamed);
    this.#replayed.set(key, values);
    return this.#read(table, [position, name, type], values);
  }

  /** Returns the value in SQL, for a column. */
  write({ parts, type }: Value, column: Pick<Column, "type">, nameOf: NameOf): string {
    const sql = (parts ?? []).map((one) => (typeof one === "string" ? one : nameOf(one))).join("");
    return type === column.type ? sql : `${sql}::${column.type}`;
  }

  /** Returns what the rows had in a new column from the start. Its default may be another one by now. */
  firstValueOf(table: string, position: number): string | undefined {
    const column = this.#columnAt(table, position);
    // What the server still knows has today's name, if it is a label.
    if (column && column.valueBefore !== null) return column.valueBefore;
    const own = column && this.#next.get(idOf({ kind: "default", target: column.target }));
    const byDefault = own?.kind === "default" ? own.expression : null;
    const note = this.notesOf(table).find(({ change }) => position in change.firstDefaults);
    const first = note?.change.firstDefaults[position];
    if (!first) return byDefault === null ? "NULL" : undefined;
    if (first.default === null || first.default === byDefault) return first.default ?? "NULL";
    const type = note?.columns.find(([place]) => place === position)?.[2];
    // Without a value, it is calculated for each row.
    return first.value === null ? undefined : `${quoteLiteral(first.value)}::${type}`;
  }

  /** Whether a statement chooses rows by their numbers. In production these belong to other rows. */
  isForExamples(note: NotedChange, table: string): boolean {
    return note.change.keys.some((name) =>
      this.#tellsApart(note, table, name, /^(\w*int\w*|uuid)$/),
    );
  }

  /** Whether a statement chooses rows by names. In production others may have them, too. */
  #isForNamed({ change, columns }: NotedChange, table: string): boolean {
    return columns.some((place) => {
      const origin = change.named.includes(place[1]) && this.originOf(table, place);
      return (
        origin &&
        this.#names.get(idOf(origin)) &&
        !change.filled.some((one) => one.column === place[1])
      );
    });
  }

  /**
   * Finds the columns by whose texts statements choose rows, and in which hardly two rows of production have the same:
   * who is an administrator in development by his first name has customers who share it. Others hold states or kinds.
   */
  async findNames(tellsApart: (column: Column) => Promise<boolean>): Promise<void> {
    for (const [table, { notes }] of this.#tables)
      for (const { change, columns } of notes)
        for (const place of columns) {
          const origin = change.named.includes(place[1]) && this.originOf(table, place);
          if (!origin || !/text|char/.test(origin.type) || this.#names.has(idOf(origin))) continue;
          this.#names.set(idOf(origin), await tellsApart(origin));
        }
  }

  #tellsApart(note: NotedChange, table: string, name: string, type = /./): boolean {
    const position = note.columns.find(([, other]) => other === name)?.[0];
    const column = this.#columnAt(table, position);
    return (
      isId(name) || (column && type.test(column.type) && this.#unique.has(idOf(column))) === true
    );
  }

  labelsOf(catalog: Catalog, type: string): string[] | undefined {
    const names = type.split(".").map((part) => quoteIdentifier(unquoted(part)));
    const object = catalog.get(idOf({ kind: "enum", target: names.join(".") }));
    return object?.kind === "enum" ? object.labels : undefined;
  }

  /** Finds the column of production that one of development was when both were the same. */
  originOf(table: string, [position, name]: [number, string, ...unknown[]]): Column | undefined {
    const before = this.#columnsBefore.get(table) ?? [];
    const find = this.#tables.get(table)?.find;
    if (find) return before.find((column) => column.position === find(position));
    return before.find((column) => column.name === (this.#columnAt(table, position)?.name ?? name));
  }

  #columnAt(table: string, position: number | undefined): Column | undefined {
    return this.#columnsAfter.get(table)?.find((column) => column.position === position);
  }

  #replay(table: string, isUpdated: boolean, isNamed: boolean): Map<number, Value> {
    const values = new Map<number, Value>();
    const notes = this.notesOf(table);
    for (const [index, note] of notes.entries()) {
      const { filled, conversions } = note.change;
      const changed = [...filled, ...conversions].flatMap((setter): [number, Value][] => {
        const { column, using } = setter;
        const place = note.columns.find(([, name]) => name === column);
        if (!place) return [];
        const isFilled = filled.includes(setter);
        // What a conversion has left is noted right after it.
        const columnsAfter = isFilled ? [] : (notes[index + 1]?.columns ?? []);
        const after = columnsAfter.find(([position]) => position === place[0]) ?? place;
        const isOwn = this.originOf(table, place) !== undefined;
        const isUpdate = isFilled || (using !== null && this.#isSameType(table, place, after));
        const isNeeded =
          isUpdated &&
          !this.#done.has(note.at) &&
          !this.isForExamples(note, table) &&
          (isNamed || !this.#isForNamed(note, table));
        if (isOwn && isUpdate && !isNeeded) return [];
        if (!isFilled && !using) {
          const own = this.#read(table, place, values);
          if (own.type === this.#typeOf(table, after)) return [];
          const value = this.#calculate(table, note, ["", column, ""], after, values);
          return [[place[0], { ...value, by: own.by }]];
        }
        // Who sets a column to itself does it for the triggers.
        const isKnown =
          using?.join("").trim() !== column &&
          (isOwn || !isFilled || this.#suitsAll(table, note, place, using));
        return [[place[0], this.#calculate(table, note, isKnown ? using : null, after, values)]];
      });
      for (const [position, value] of changed) values.set(position, value);
    }
    return values;
  }

  /** Whether production's rows need what a statement has given those of development in a new column. */
  #suitsAll(table: string, note: NotedChange, [position, name]: Place, using: Setter["using"]) {
    const { keys, compared } = note.change;
    // By a number, or an address.
    const isChosen =
      this.#isForNamed(note, table) ||
      [...keys, ...compared].some((one) => one !== name && this.#tellsApart(note, table, one));
    const column = this.#columnAt(table, position);
    const id = column && idOf(column);
    const refers = id && (this.#references.has(id) || (isId(column.name) && !this.#unique.has(id)));
    // As by `owner_id = 5`: other rows have such numbers there, or none.
    const isGiven = using?.some((part, index) => index % 2 === 0 && /['\d]/.test(part));
    const namesRows = refers && (isGiven || this.#references.get(id));
    return !namesRows && !isChosen;
  }

  /** Returns what a statement has made of a column, or an unknown value if the row alone does not tell. */
  #calculate(
    table: string,
    { at, change, columns }: NotedChange,
    using: Setter["using"],
    after: Place,
    values: Map<number, Value>,
  ): Value {
    const names = using ? using.filter((_, index) => index % 2 === 1) : change.read;
    const sources = columns.filter(
      ([position, name]) =>
        names.includes(name) || (!using && (names.includes("*") || position === after[0])),
    );
    const read = new Map(
      sources.map((place) => [place[1], this.#read(table, place, values)] as const),
    );
    const type = this.#typeOf(table, after);
    const by = new Set([at, ...[...read.values()].flatMap((one) => [...one.by])]);
    const labelTypes = [...sources, after].flatMap((place) =>
      this.#typeOf(table, place) === place[2] ? [] : lastName(place[2]),
    );
    const parts = using?.flatMap((part, index) => {
      if (index % 2 === 0) return castLabels(part, labelTypes);
      const value = read.get(part)?.parts;
      return value && value.length > 1 ? ["(", ...value, ")"] : (value ?? [undefined]);
    });
    const types = [...sources, after].map((place) => place[2]);
    // After a SET, for example, 05/12 may have been another day there, and 9:00 another time.
    const isOtherTime =
      (change.timeSettings ?? this.#timeSettings) !== this.#timeSettings &&
      /date|time|interval/i.test([...types, ...(using ?? [])].join(" "));
    const isKnown = parts && !parts.includes(undefined) && parts.length < maxParts && !isOtherTime;
    return {
      by,
      type,
      parts: isKnown ? (["(", ...parts, `)::${withoutLength(type)}`] as Value["parts"]) : null,
    };
  }

  #read(table: string, place: Place, values: Map<number, Value>): Value {
    const type = this.#typeOf(table, place);
    const value = values.get(place[0]) ?? this.#startOf(table, place);
    // With another type, it was changed by what nobody has noted.
    return value.type === type ? value : { ...value, type, parts: null };
  }

  #startOf(table: string, place: Place): Value {
    const by = new Set<string>();
    const [origin, now] = [this.originOf(table, place), this.#columnAt(table, place[0])];
    // Generated ones follow others.
    const isUnknown = [origin, now].some((one) => one && one.generated !== null);
    const type = this.#typeOf(table, origin ? [place[0], "", origin.type] : place);
    if (origin) {
      const parts = type === origin.type ? [origin] : [origin, "::text"];
      return { by, type, parts: isUnknown ? null : parts };
    }
    const first = now?.identity || isUnknown ? undefined : this.firstValueOf(table, place[0]);
    // What differs from row to row would be another value here.
    const isConstant = first !== undefined && constant.test(first);
    return { by, type, parts: isConstant ? [first, `::${withoutLength(type)}`] : null };
  }

  #isSameType(table: string, before: Place, after: Place): boolean {
    const hasLabels = [before, after].every((place) => this.#typeOf(table, place) !== place[2]);
    return hasLabels || before[2] === after[2];
  }

  /** Labels count as texts. Their type may have got another name since, or given way to one with other labels. */
  #typeOf(table: string, [position, name, type]: Place): string {
    const columns = [this.originOf(table, [position, name]), this.#columnAt(table, position)];
    const hasLabels = columns.some((one) =>
      [this.#old, this.#next].some((catalog) => one && this.labelsOf(catalog, one.type)),
    );
    return hasLabels && isUserType(type) ? "text" : type;
  }
}

/** In casts, which is where an expression names types. */
const castLabels = (sql: string, types: string[]) =>
  sql.replaceAll(
    /(::\s*)((?:(?:"[^"]+"|\w+)\.)?(?:"[^"]+"|\w+))/g,
    (cast, sign: string, type: string) => (types.includes(lastName(type)) ? `${sign}text` : cast),
  );
