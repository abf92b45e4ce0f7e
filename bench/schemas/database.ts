/*
 * Stands for a person who edits one PostgreSQL database by hand, and fills its tables with random
 * rows. The catalog query describes the tables, and both the random changes and the inserts build
 * their SQL from that description, with names that are already quoted. Schema changes go through
 * try(), which applies a text entirely or not at all and logs what was accepted. The log and the
 * conversions pile up until the caller empties them after or before a migration.
 */
import type { Client } from "pg";
import { withNotedChanges } from "#host/cloud/schema-diff/data-changes.ts";
import { parseSql } from "#host/cloud/sql/parse-sql.ts";
import type { Dice } from "./dice.ts";

export interface TableInfo {
  oid: number;
  name: string;
  isPartitioned: boolean;
  columns: ColumnInfo[];
}

export interface ColumnInfo {
  /**
   * The number in the catalog. It stays the same when the column is renamed, and dropped columns
   * leave gaps.
   */
  position: number;
  /** Quoted. */
  name: string;
  type: string;
  isRequired: boolean;
  /**
   * False for identity and generated columns, which get their values from the server; addRows()
   * leaves them out.
   */
  isFree: boolean;
  /**
   * Part of a primary key or unique constraint, so random values need a wide range to differ.
   */
  isKey: boolean;
  /**
   * The labels of an enum in their declared order, and empty for other types.
   */
  labels: string[];
}

/**
 * Partitions are left out, as their rows go in through the partitioned table. Names are formatted
 * with %I, so they can be put into statements as they are.
 */
const tablesQuery = `
  SELECT c.oid, format('%I', relname) AS name, relkind = 'p' AS "isPartitioned",
    (SELECT json_agg(json_build_object(
      'position', attnum, 'name', format('%I', attname), 'type', format_type(atttypid, atttypmod),
      'isRequired', attnotnull, 'isFree', attidentity = '' AND attgenerated = '',
      'isKey', EXISTS (SELECT FROM pg_constraint WHERE conrelid = c.oid AND contype IN ('p', 'u') AND attnum = ANY (conkey)),
      'labels', ARRAY(SELECT enumlabel FROM pg_enum WHERE enumtypid = atttypid ORDER BY enumsortorder)
    ) ORDER BY attnum) FROM pg_attribute WHERE attrelid = c.oid AND attnum > 0 AND NOT attisdropped) AS columns
  FROM pg_class c
  WHERE relnamespace = 'public'::regnamespace AND relkind IN ('r', 'p') AND NOT relispartition
  ORDER BY relname COLLATE "C"`;

interface Conversion {
  type: string;
  /**
   * Takes the name of the column and returns the SQL expression for its converted value.
   */
  valueOf: (column: string) => string;
}

/** One database that somebody changes by hand. */
export class HandmadeDatabase {
  readonly client: Client;
  /** How values were converted since the last migration, by the number of the column. */
  readonly conversions = new Map<string, Conversion>();
  readonly log: string[] = [];

  constructor(client: Client) {
    this.client = client;
  }

  async rows<Row>(sql: string): Promise<Row[]> {
    return (await this.client.query(sql)).rows as Row[];
  }

  async tables(): Promise<TableInfo[]> {
    const tables = await this.rows<TableInfo>(tablesQuery);
    // json_agg gives null for a table without columns.
    return tables.map((table) => ({ ...table, columns: table.columns ?? [] }));
  }

  /** Returns whether the server accepted it. Otherwise nothing has changed. */
  async try(sql: string): Promise<boolean> {
    try {
      const statements = (await parseSql(sql)).map((statement) => statement.sql);
      const noted = await withNotedChanges(statements);
      // All goes to the server as one text. After an error it skips the rest, COMMIT included, and
      // the transaction stays open until the ROLLBACK below.
      await this.client.query(["BEGIN", ...noted, "COMMIT"].join(";\n"));
      this.log.push(sql);
      return true;
    } catch {
      await this.client.query("ROLLBACK");
      return false;
    }
  }

  /** What the server wants gone before a column changes its type, and its user creates again. */
  async tryWithoutDependents(sql: string): Promise<boolean> {
    // Read before anything is dropped, since the definitions go with the objects. The order by oid
    // creates older views first, which newer ones may read.
    const dependents = await this.rows<{ drop: string; create: string }>(`
      SELECT * FROM (
        SELECT format('DROP %s IF EXISTS %s CASCADE', CASE relkind WHEN 'v' THEN 'VIEW' ELSE 'MATERIALIZED VIEW' END, oid::regclass) AS drop,
          format('CREATE %s %s AS %s', CASE relkind WHEN 'v' THEN 'VIEW' ELSE 'MATERIALIZED VIEW' END, oid::regclass, pg_get_viewdef(oid)) AS create, oid
        FROM pg_class WHERE relkind IN ('v', 'm') AND relnamespace = 'public'::regnamespace
        UNION ALL
        SELECT format('DROP TRIGGER IF EXISTS %I ON %s', tgname, tgrelid::regclass), pg_get_triggerdef(oid), oid
        FROM pg_trigger WHERE NOT tgisinternal AND tgparentid = 0
        UNION ALL
        SELECT format('DROP POLICY IF EXISTS %I ON %s', polname, polrelid::regclass),
          format('CREATE POLICY %I ON %s USING (%s)', polname, polrelid::regclass, coalesce(pg_get_expr(polqual, polrelid), 'true')), oid
        FROM pg_policy
      ) dependent ORDER BY oid`);
    if (await this.try(sql)) return true;
    // Dropping and changing share one transaction, so a refusal brings the dependents back. IF
    // EXISTS is needed because an earlier CASCADE may have taken a later one along.
    if (!(await this.try([...dependents.map(({ drop }) => drop), sql].join("; ")))) return false;
    // Each is tried by itself. One that no longer fits the new type stays away without failing the
    // change.
    for (const { create } of dependents) await this.try(create);
    return true;
  }

  /** Adds rows to every table that takes them. */
  async addRows(dice: Dice): Promise<void> {
    const tables = await this.tables();
    for (const { name, columns } of tables) {
      // Now and then an optional column is left out, so that its default or null occurs as well.
      const given = columns.filter(
        ({ isFree, isRequired }) => isFree && (isRequired || dice.chance(0.97)),
      );
      if (given.length === 0) continue;
      for (let row = 0; row < 3; row++) {
        const keys = await this.#foreignValues(name);
        // A foreign key goes before a random value, which would hardly match a row of the other
        // table.
        const values = given.map((column) => keys.get(column.name) ?? valueFor(column, dice));
        const list = given.map((column) => column.name).join(", ");
        // A row that breaks a constraint is skipped. Each insert stands alone, so the rows before
        // it remain.
        await this.client
          .query(`INSERT INTO ${name} (${list}) VALUES (${values.join(", ")})`)
          .catch(() => {});
      }
    }
  }

  /** An existing value for each column with a foreign key. */
  async #foreignValues(table: string): Promise<Map<string, string>> {
    // Only the first column of a key is looked at. The table's name is quoted already, and becomes
    // a string literal here, hence the doubled quotes.
    const keys = await this.rows<{ column: string; source: string; key: string }>(`
      SELECT format('%I', a.attname) AS column, c.confrelid::regclass AS source, format('%I', f.attname) AS key
      FROM pg_constraint c
      JOIN pg_attribute a ON a.attrelid = c.conrelid AND a.attnum = c.conkey[1]
      JOIN pg_attribute f ON f.attrelid = c.confrelid AND f.attnum = c.confkey[1]
      WHERE c.contype = 'f' AND c.conrelid = '${table.replaceAll("'", "''")}'::regclass`);
    // The server picks the row during the insert. If the other table is empty, the subquery gives
    // null.
    return new Map(
      keys.map(({ column, source, key }) => [
        column,
        `(SELECT ${key} FROM ${source} ORDER BY random() LIMIT 1)`,
      ]),
    );
  }
}

/**
 * Includes a quote, a comma, double spaces and letters beyond ASCII, which careless quoting or
 * conversion would damage.
 */
const words = ["Tea", "Blue shirt", "Grüße", "it's", "two  spaces", "a,b", "0", "Paris"];

/**
 * Returns a piece of SQL and not a value, so texts arrive quoted and a function call is possible.
 */
function valueFor({ type, labels, isKey }: ColumnInfo, dice: Dice): string {
  if (labels.length > 0) return `'${dice.pick(labels).replaceAll("'", "''")}'`;
  const number = isKey ? 1 + dice.number(1e8) : 1 + dice.number(100);
  // A key stays below 30,000 because smallint ends at 32,767.
  if (/^(smallint|integer|bigint)$/.test(type)) return String(isKey ? number % 30000 : number);
  if (/^(numeric|real|double)/.test(type)) return `${number}.5`;
  if (/^(text|character varying)/.test(type)) {
    const word = `${dice.pick(words).replaceAll("'", "''")}${isKey ? number : ""}`;
    return `'${word}'`;
  }
  if (type === "boolean") return String(dice.chance(0.5));
  if (type === "date") return `'2025-01-0${1 + dice.number(9)}'`;
  if (type.startsWith("timestamp")) return `'2025-01-0${1 + dice.number(9)} 10:00:00'`;
  if (type === "uuid") return "gen_random_uuid()";
  if (type.startsWith("json")) return `'{"a": ${number}}'`;
  if (type.endsWith("[]")) return "'{}'";
  // For types not handled above the server fills in the column's default, or null without one.
  return "DEFAULT";
}
