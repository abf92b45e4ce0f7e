import type { Catalog } from "./catalog/read-catalog.ts";
import { convert, keepsMeaning, neverFits } from "./conversions.ts";
import type { Column, CompositeType, Domain, ForeignKey, Table, Uniqueness } from "./model.ts";
import { columnId, describeObject, idOf, quoteIdentifier, quoteLiteral } from "./names.ts";
import type { NotedChanges } from "./noted-changes.ts";
import { unquoted } from "./noted-values.ts";
import type { Renames } from "./renames.ts";
import { type EffectQuery, refuseRows, requireType, type RowCheck } from "./statement.ts";

/** Writes queries that find what in production stands against a change, before anything changes. */
export class ProductionRows {
  readonly #old: Catalog;
  readonly #next: Catalog;
  readonly #renames: Renames;
  readonly #noted: NotedChanges;

  constructor(old: Catalog, next: Catalog, renames: Renames, noted: NotedChanges) {
    this.#old = old;
    this.#next = next;
    this.#renames = renames;
    this.#noted = noted;
  }

  /** The name that a table has in production now. */
  tableNow(table: string): string {
    return this.#renames.tables.get(table) ?? table;
  }

  columnNow({ table, name }: Column): string {
    return quoteIdentifier(this.#renames.columns.get(columnId(table, name)) ?? name);
  }

  /** Fails where hardly two rows have the same text, as with names. A state or kind is that of many. */
  sharedBy(column: Column): string {
    return `1 / (count(DISTINCT value) <= least(50, greatest(2, 0.7 * count(value))))::int
      FROM (SELECT ${this.columnNow(column)} AS value FROM ${this.tableNow(column.table)} LIMIT 10000) AS row`;
  }

  /** One of a schema that is not selected is not: it stays as it is. */
  #isNew(table: string): boolean {
    const id = idOf({ kind: "table", target: table });
    return this.#next.has(id) && !this.#old.has(id);
  }

  /** Production's rows as they will be, under the table's new name. */
  rowsAfter(table: string): string {
    const object = this.#next.get(idOf({ kind: "table", target: table }));
    // A table of a schema that is not selected stays as it is.
    if (object?.kind !== "table") return table;
    const isNew = this.#isNew(table);
    const columns = object.columns.map((id) => {
      const next = this.#next.get(id) as Column;
      // A default may need what production does not have yet, such as the table's own sequence.
      const value = isNew ? `NULL::${next.type}` : this.#valueAfter(next);
      return `${value} AS ${quoteIdentifier(next.name)}`;
    });
    const source = isNew ? "(SELECT) AS nothing WHERE false" : this.tableNow(table);
    return `(SELECT ${columns.join(", ")} FROM ${source})`;
  }

  /** Returns what a column will hold, or nothing for one of a new table. */
  textAfter({ table, target }: Column): string | undefined {
    const next = this.#next.get(idOf({ kind: "column", target })) as Column;
    const old = this.#old.get(idOf(next));
    if (!this.#old.has(idOf({ kind: "table", target: table }))) return undefined;
    const nameOf = (one: Column) => this.columnNow(one);
    const labels =
      old && !this.#noted.conversionOf(next, nameOf) ? this.#noted.labelsOf(next) : undefined;
    const value = labels ? this.relabelled(next, labels, nameOf) : this.#valueAfter(next);
    return `(${value})::text`;
  }

  #valueAfter(next: Column): string {
    const old = this.#old.get(idOf(next));
    if (old?.kind !== "column") {
      const added = this.#next.get(idOf({ kind: "default", target: next.target }));
      const byDefault = added?.kind === "default" ? added.expression : "NULL";
      const value =
        next.generated ??
        this.calculationOf(next, (one) => this.columnNow(one)) ??
        next.valueBefore ??
        byDefault;
      return `(${value})::${next.type}`;
    }
    const column = this.columnNow(old);
    const filler = this.fillerOf(old, next, (one) => this.columnNow(one));
    if (filler) return `coalesce(${column}, ${filler})`;
    if (old.type === next.type) return column;
    const known = this.#noted.conversionOf(next, (one) => this.columnNow(one));
    return known
      ? `(${known})::${next.type}`
      : convert(column, old.type, next.type, undefined).value;
  }

  /** Returns what a new column gets, where development has calculated it from others. */
  calculationOf(
    next: Column,
    nameOf = ({ name }: Column) => quoteIdentifier(name),
  ): string | undefined {
    return this.#noted.calculationOf(next, nameOf);
  }

  /** Returns the ids of the columns from which that is calculated. */
  sourcesOf(next: Column): string[] {
    return this.#noted.sourcesOf(next);
  }

  /** Returns what a column gets where it is empty and no longer may be, as in development. */
  fillerOf(
    old: Column,
    next: Column,
    nameOf = ({ name }: Column) => quoteIdentifier(name),
  ): string | undefined {
    if (old.isRequired || !next.isRequired || old.type !== next.type) return undefined;
    const value = this.#noted.replacementOf(next, nameOf);
    return value && this.#noted.labelsOf(next) ? `${value}::${next.type}` : value;
  }

  /** Shows what the empty rows get: development may have meant only some examples of its own. */
  fillingOf(old: Column, next: Column): EffectQuery {
    const value = this.fillerOf(old, next, (one) => this.columnNow(one));
    return this.#showFilling(next, value!, `${this.columnNow(old)} IS NULL`);
  }

  /** Shows the one value that all rows get in a new column, which may be an example, too. */
  givingOf(next: Column): EffectQuery | undefined {
    return next.valueBefore === null
      ? undefined
      : this.#showFilling(next, next.valueBefore, "true");
  }

  /** Finds what a column would refuse, since it is too long. To read it as that type would cut it off. */
  tooLong(next: Column): RowCheck | undefined {
    const [calculation, conversion] = (["calculationOf", "conversionOf"] as const).map((one) =>
      this.#noted[one](next, (column) => this.columnNow(column)),
    );
    const value = calculation ?? conversion;
    if (!value || !/^(character|bit).*\(\d+\)$/.test(next.type)) return undefined;
    return this.find(
      this.tableNow(next.table),
      `(${value})::text <> (${value})::${next.type}::text`,
      value,
      (count, example) =>
        `${describeObject(next)} gets values as in development, which are too long in ${rowsInProduction(count)}, for example ${quoteLiteral(example)}. Allow longer ones in development.`,
    );
  }

  /** Shows what the rows get in a new column. */
  calculatingOf(next: Column): EffectQuery {
    const value = this.calculationOf(next, (one) => this.columnNow(one))!;
    return {
      ...this.#showFilling(next, value, "true"),
      explainFailure: (reason) =>
        `Column ${nameOf(next)} is new, and gets ${value}, as in development. That fails for production: ${reason}. Change the values that stand against it there, or fill the column in development in a way that works for them, too. Then migrate again.`,
    };
  }

  #showFilling(next: Column, value: string, condition: string): EffectQuery {
    return {
      sql: `SELECT min(value) AS first, max(value) AS last FROM (
        SELECT left((${value})::text, 200) AS value FROM ${this.tableNow(next.table)} WHERE ${condition}) AS row`,
      read({ first, last }) {
        const values = [...new Set([first, last] as (string | null)[])];
        const examples = values.map((one): [null, string | null] => [null, one]);
        return first === null
          ? undefined
          : { kind: "converts", object: nameOf(next), isKnown: true, examples };
      },
    };
  }

  /** Returns a column with what development has made of the labels that its enum no longer has. */
  relabelled(
    next: Column,
    labels: string[] | undefined,
    nameOf = ({ name }: Column) => quoteIdentifier(name),
  ): string {
    const column = nameOf(next);
    const value = labels && this.#noted.replacementOf(next, nameOf);
    if (!value) return column;
    const list = labels.map(quoteLiteral).join(", ");
    return `(CASE WHEN ${column}::text = ANY (ARRAY[${list}]::text[]) THEN ${column}::text ELSE (${value})::text END)`;
  }

  find(table: string, condition: string, example: string, explain: RowCheck["explain"]): RowCheck {
    const sql = `SELECT count(*)::int AS count, min((${example})::text) AS example FROM ${table} WHERE ${condition}`;
    return { sql, explain };
  }

  conversion(old: Column, next: Column, labels: string[] | undefined): RowCheck {
    const isLost = (value: string) =>
      convert(value, old.type, next.type, labels).isChanged ?? "false";
    const [table, column] = [this.tableNow(old.table), this.columnNow(old)];
    const isGuess = this.knownConversion(next) === undefined;
    const source = this.relabelled(next, labels, () => column);
    const check = this.find(table, isLost(source), column, (count, example) =>
      neverFits(old.type, next.type)
        ? `${describeObject(next)} is ${next.type} in development and ${old.type} in production, where ${rowsInProduction(count)} would lose the value, since none can be converted. Keep the type in development, or add a new column there for the new values.`
        : `${describeObject(next)} becomes ${next.type}, which would change or lose the value of ${rowsInProduction(count)}, for example ${quoteLiteral(example)}. Change those values, or keep the type in development.${isGuess ? " If development has converted its own in another way, convert the column in production like that, and migrate again." : ""}${this.describeStatements(next.table, next)}`,
    );
    // A value that cannot be converted at all ends the query. What a domain refuses, `misfits` finds.
    const body = `BEGIN RETURN ${isLost("value")};
      EXCEPTION WHEN data_exception THEN RETURN true; WHEN integrity_constraint_violation THEN RETURN false; END`;
    const sqlAfterFailure = `
      CREATE FUNCTION pg_temp.is_lost(value ${old.type}) RETURNS boolean LANGUAGE plpgsql AS ${quoteLiteral(body)};
      ${this.find(table, `pg_temp.is_lost(${column})`, column, check.explain).sql}`;
    return { ...check, sqlAfterFailure };
  }

  /** Returns how development has converted a column, over the names that production has by then. */
  knownConversion(next: Column): string | null | undefined {
    return this.#noted.conversionOf(next, ({ name }) => quoteIdentifier(name));
  }

  /** Development may have made its rows, or one column of them, fit before. */
  describeStatements(table: string, column?: Column): string {
    const statements = this.#noted.statementsFor(table, column);
    return statements.length > 0
      ? `\nDevelopment has changed its own rows as follows. Before you run that in production, in the SQL editor of the Neon console, check what it would do to the rows there, since this migration may rename or convert what it reads:\n${statements.join(";\n")}`
      : "";
  }

  /** Shows how the values of a column will change, unless all are sure to stay. */
  conversionOf(old: Column, next: Column, labels: string[] | undefined): EffectQuery | undefined {
    const known = this.#noted.conversionOf(next, (one) => this.columnNow(one));
    if (!known && keepsMeaning(old.type, next.type)) return undefined;
    const column = this.columnNow(old);
    const source = this.relabelled(next, labels, () => column);
    const value = known ?? convert(source, old.type, next.type, labels).value;
    const wanted = this.#noted.updatedValueOf(next, (one) => this.columnNow(one));
    return {
      ...this.#compare(old, next, value),
      // Without any, there is always a doubt.
      doubt: wanted
        ? `SELECT FROM ${this.tableNow(old.table)} WHERE (${value})::${next.type}::text IS DISTINCT FROM (${wanted})::${next.type}::text LIMIT 1`
        : "SELECT",
      // Types of the user's own may get another name, and hold no amounts.
      guard: old.type.includes(".")
        ? undefined
        : requireType(this.tableNow(old.table), column, old.type),
      explainFailure: known
        ? (reason) =>
            `Column ${nameOf(next)} becomes ${next.type} by ${known}, as in development. That fails for production: ${reason}. Change the values that stand against it there, or convert the column yourself. Then migrate again.${this.describeStatements(next.table, next)}`
        : undefined,
    };
  }

  /** Shows how the values of a column change that is calculated otherwise, such as past commissions. */
  recalculationOf(old: Column, next: Column): EffectQuery | undefined {
    const isOther = next.generated !== null && next.generated !== old.generated;
    return isOther ? this.#compare(old, next, next.generated!) : undefined;
  }

  #compare(old: Column, next: Column, value: string): EffectQuery {
    const object = nameOf(next);
    return {
      // Those that stay as they are written may have another meaning, but say less than any that do not.
      sql: `SELECT bool_or(is_other) AS "isOther", coalesce(min(pair) FILTER (WHERE is_other), min(pair)) AS first, coalesce(max(pair) FILTER (WHERE is_other), max(pair)) AS last
        FROM (SELECT ${this.columnNow(old)}::text AS before, (${value})::${next.type}::text AS after FROM ${this.tableNow(old.table)}) AS row,
          LATERAL (SELECT ARRAY[left(before, 200), left(after, 200)] AS pair, before IS DISTINCT FROM after AS is_other) AS compared
        WHERE before IS NOT NULL OR is_other`,
      read({ isOther, first, last }, isKnown) {
        const pairs = [first, last] as [string | null, string | null][];
        const examples = pairs[0]?.[0] === pairs[1]?.[0] ? pairs.slice(1) : pairs;
        return first && (isOther || !isKnown)
          ? { kind: "converts", object, isKnown, examples }
          : undefined;
      },
    };
  }

  /** Counts the rows that lose something: all, or those with a value in the column. */
  lossOf(dropped: Column | Table): EffectQuery {
    const isColumn = dropped.kind === "column";
    const table = this.tableNow(isColumn ? dropped.table : dropped.target);
    const column = isColumn ? this.columnNow(dropped) : undefined;
    const object = [column, table.replace('"public".', "")].filter(Boolean).join(" of ");
    const isLost = column ? `${column} IS NOT NULL` : "true";
    return {
      sql: `SELECT count(${column ?? "*"})::int AS rows FROM ${table}`,
      read: ({ rows }) => ({ kind: "drops", object, rows: Number(rows) }),
      guard: refuseRows(table, isLost, `${object} was empty, and is no longer`),
    };
  }

  /** Asks whether one label has become the other, where there are values with it. */
  relabelling(columns: Column[], from: string, to: string): EffectQuery | undefined {
    if (columns.length === 0) return undefined;
    const found = columns.map((column) => {
      const value = this.columnNow(column);
      const labels = column.type.endsWith("[]") ? `${value}::text[]` : `ARRAY[${value}::text]`;
      return `EXISTS (SELECT FROM ${this.tableNow(column.table)} WHERE ${quoteLiteral(from)} = ANY (${labels}))`;
    });
    const object = columns.map(nameOf).join(", ");
    return {
      sql: `SELECT ${found.join(" OR ")} AS found`,
      read: ({ found: isFound }) =>
        isFound ? { kind: "converts", object, isKnown: false, examples: [[from, to]] } : undefined,
    };
  }

  /** Counts the values that lose an attribute of their type. */
  lossWithin(
    { target }: CompositeType,
    attribute: string,
    columns: Column[],
  ): EffectQuery | undefined {
    if (columns.length === 0) return undefined;
    const name = quoteIdentifier(attribute);
    const counts = columns.map(
      (column) =>
        `(SELECT count((${this.columnNow(column)}).${name}) FROM ${this.tableNow(column.table)})`,
    );
    const object = `${name} of ${target.replace('"public".', "")}`;
    return {
      sql: `SELECT (${counts.join(" + ")})::int AS rows`,
      read: ({ rows }) => ({ kind: "drops", object, rows: Number(rows) }),
    };
  }

  /** Counts values that break the domain's rules, in columns that have the domain or get it. */
  misfits(domain: Domain, columns: Column[]): RowCheck | undefined {
    // Where a domain's rules say VALUE, a query reads the column of that name.
    const rules = Object.values(domain.checks).map((rule) => `NOT (${rule.replace("CHECK ", "")})`);
    if (domain.isRequired) rules.push("VALUE IS NULL");
    const values = columns.map(
      (column) =>
        `SELECT ${this.columnNow(column)}::text::${domain.baseType} AS value FROM ${this.tableNow(column.table)}`,
    );
    if (rules.length === 0 || values.length === 0) return undefined;
    return this.find(
      `(${values.join(" UNION ALL ")}) AS values`,
      rules.join(" OR "),
      "value",
      (count, example) =>
        `${describeObject(domain)} does not allow the value of ${rowsInProduction(count)}, for example ${quoteLiteral(example)}. Change those values, or the domain in development.`,
    );
  }

  duplicates({ table, keys, comparesNulls, condition }: Uniqueness, name: string): RowCheck {
    const known = comparesNulls ? [] : keys.map((key) => `(${key}) IS NOT NULL`);
    const where = [...known, condition ?? "true"].join(" AND ");
    const groups = `SELECT concat_ws(', ', ${keys.join(", ")}) AS value FROM ${this.rowsAfter(table)} AS row
      WHERE ${where} GROUP BY ${keys.join(", ")} HAVING count(*) > 1`;
    // One may also be an expression, such as `lower(slug)`.
    const names = keys.flatMap((key) => [
      unquoted(key),
      ...(key.match(/"[^"]+"|[\p{L}\w$]+/gu) ?? []),
    ]);
    const isNew = names.some((one) => {
      const id = columnId(table, unquoted(one));
      return this.#next.has(id) && !this.#old.has(id);
    });
    const remedy = isNew
      ? "Fill the new column in development in a way that gives each row a value of its own, such as with its number."
      : "Change or delete those rows.";
    return this.find(
      `(${groups}) AS duplicates`,
      "true",
      "value",
      (count, example) =>
        `${name} allows each value once, but ${count} ${count === 1 ? "value is" : "values are"} in several rows in production, for example "${example}". ${remedy}`,
    );
  }

  violations(table: string, check: string, name: string): RowCheck {
    const remedy = `Change those rows, or the constraint in development.${this.describeStatements(table)}`;
    return this.find(
      `${this.rowsAfter(table)} AS row`,
      `NOT (${check})`,
      "row",
      (count, example) =>
        `${name} does not hold for ${rowsInProduction(count)}, for example ${example}. ${remedy}`,
    );
  }

  orphans(
    table: string,
    { columns, endsWithPeriod, foreignTable, foreignColumns }: ForeignKey,
    name: string,
  ): RowCheck {
    const known = columns.map((column) => `child.${quoteIdentifier(column)} IS NOT NULL`);
    const pairs = columns.map((column, position) => [
      `parent.${quoteIdentifier(foreignColumns[position] ?? "")}`,
      `child.${quoteIdentifier(column)}`,
    ]);
    const [covering, covered] = (endsWithPeriod && pairs.pop()) || [];
    const matches = pairs.map((pair) => pair.join(" = ")).join(" AND ");
    // Rows that development has put into a new table, such as one of categories, do not come with it.
    const remedy = this.#isNew(foreignTable)
      ? `${foreignTable.replace('"public".', "")} is new, and comes without its rows. Remove the constraint in development, migrate, add the rows in production, and then add the constraint again and migrate.`
      : "Add what they refer to, or change those rows.";
    const isFound = covering ? `HAVING ${covered} <@ range_agg(${covering})` : "";
    return this.find(
      `${this.rowsAfter(table)} AS child`,
      `${known.join(" AND ")} AND NOT EXISTS (
        SELECT FROM ${this.rowsAfter(foreignTable)} AS parent WHERE ${matches} ${isFound})`,
      `concat_ws(', ', ${columns.map((column) => `child.${quoteIdentifier(column)}`).join(", ")})`,
      (count, example) =>
        `${name} refers to rows that production does not have: ${rowsInProduction(count)} would point to nothing, for example "${example}". ${remedy}`,
    );
  }
}

export function rowsInProduction(count: number): string {
  return count === 1 ? "1 row in production" : `${count} rows in production`;
}

const nameOf = ({ name, table }: Column) =>
  `${quoteIdentifier(name)} of ${table.replace('"public".', "")}`;
