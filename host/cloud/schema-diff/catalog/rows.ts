import type { ClientBase } from "pg";
import { isRecord } from "#bridge/shared/json.ts";
import { UnsupportedPostgresVersionError } from "../errors.ts";
import type { Grant } from "../model.ts";
import { catalogQueries, timeSettings } from "./queries.ts";

interface Granted {
  grants: Grant[] | null;
}

interface Named {
  oid: number;
  schema: string;
  name: string;
}

interface Part {
  oid: number;
  /** The oid of the table or view that it belongs to. */
  relation: number;
  name: string;
  definition: string;
}

export interface TypeRow extends Named, Granted {
  kind: "e" | "c" | "d";
  owner: string;
  labels: string[];
  labelAges: number[];
  changedLabels: string[];
  attributes: { name: string; type: string }[];
  baseType: string;
  isRequired: boolean;
  default: string | null;
  checks: { oid: number; name: string; definition: string }[];
}

export interface RoutineRow extends Named, Granted {
  kind: "f" | "p";
  owner: string;
  argumentTypes: string[];
  arguments: string;
  result: string | null;
  definition: string;
  language: string;
}

export interface RelationRow extends Named, Granted {
  /** Table, partitioned table, view, materialized view, sequence. */
  kind: "r" | "p" | "v" | "m" | "S";
  /** As it is in texts of the server. */
  printedName: string;
  /** No later table has the same, even if it gets the same oid. */
  identity: string;
  owner: string;
  isUnlogged: boolean;
  options: string[];
  hasRowSecurity: boolean;
  forcesRowSecurity: boolean;
  replicaIdentity: "d" | "n" | "f" | "i";
  isPopulated: boolean;
  query: string | null;
  partitionKey: string | null;
  bound: string | null;
  /** Which rows belong to a partition. */
  partitionRule: string | null;
  parents: number[];
  droppedColumns: { position: number; shape: string }[];
  /** False while it has the name with which it was created. */
  mayBeRenamed: boolean;
}

export interface ColumnRow extends Granted {
  relation: number;
  position: number;
  name: string;
  /** As it is in texts of the server. */
  printedName: string;
  type: string;
  shape: string;
  collation: string | null;
  isRequired: boolean;
  identity: "" | "a" | "d";
  /** Generated when it is written, or when it is read. */
  generation: "" | "s" | "v";
  defaultOid: number | null;
  /** In rows that are older than the column. */
  valueBefore: string | null;
  expression: string | null;
  isInherited: boolean;
  storage: "p" | "e" | "m" | "x";
  usualStorage: "p" | "e" | "m" | "x";
  compression: "" | "p" | "l";
  statistics: number;
  options: string[];
  /** False while it has the name with which its table was created. */
  mayBeRenamed: boolean;
  /** It is known to be new, and where its values are from. */
  isFilled?: boolean;
}

export interface SequenceRow {
  relation: number;
  type: string;
  start: string;
  increment: string;
  min: string;
  max: string;
  cache: string;
  isCycle: boolean;
  ownerTable: number | null;
  ownerColumn: number | null;
  isIdentity: boolean | null;
}

export interface ConstraintRow extends Part {
  kind: "c" | "f" | "p" | "u" | "x";
  isValid: boolean;
  index: number;
  foreignRelation: number;
  isInherited: boolean;
  expression: string | null;
  columns: number[] | null;
  foreignColumns: number[] | null;
}

export interface IndexRow extends Part {
  options: string[];
  isUnique: boolean;
  isValid: boolean;
  isClustered: boolean;
  isReplicaIdentity: boolean;
  /** Neither an expression nor a condition. */
  isPlain: boolean;
  condition: string | null;
  keys: string[] | null;
  parent: number | null;
}

interface Switchable extends Part {
  state: "O" | "D" | "R" | "A";
}

export interface PolicyRow extends Omit<Part, "definition"> {
  isPermissive: boolean;
  command: "*" | "r" | "a" | "w" | "d";
  /** Empty for everybody. */
  roles: string[];
  using: string | null;
  check: string | null;
}

export interface CatalogRows {
  /** How an ordinary session reads and writes times. */
  times: { settings: string; zone: string };
  server: { user: string; roles: string[]; catalogs: Record<string, number>; database: string }[];
  schemas: ({ oid: number; name: string; owner: string } & Granted)[];
  extensions: (Named & { version: string })[];
  types: TypeRow[];
  routines: RoutineRow[];
  relations: RelationRow[];
  columns: ColumnRow[];
  sequences: SequenceRow[];
  constraints: ConstraintRow[];
  indexes: IndexRow[];
  triggers: Switchable[];
  rules: Switchable[];
  policies: PolicyRow[];
  statistics: (Named & Part & { owner: string; target: number })[];
  defaultPrivileges: ({ role: string; schema: string | null; kind: string } & Granted)[];
  others: { type: string; schema: string | null; name: string }[];
  comments: { address: string; text: string }[];
  dependencies: { object: string; kind: string; uses: string }[];
}

export interface TableColumns {
  table: RelationRow;
  columns: ColumnRow[];
}

export function columnsByTable({ columns }: CatalogRows): Map<number, ColumnRow[]> {
  return Map.groupBy(columns, ({ relation }) => relation);
}

export const tablesOf = ({ relations }: CatalogRows) =>
  relations.filter(({ kind }) => kind === "r" || kind === "p");

/** Without those of identity columns, which follow their column. */
export function sequencesOf({ relations, sequences }: CatalogRows): RelationRow[] {
  const ofIdentities = new Set(
    sequences.filter(({ isIdentity }) => isIdentity).map(({ relation }) => relation),
  );
  return relations.filter(({ kind, oid }) => kind === "S" && !ofIdentities.has(oid));
}

/** What the server returns as the user wrote it. */
const ownTexts = new Set(["routines", "comments"]);

const oldestSupportedVersion = 140_000;

export async function readCatalogRows(client: Pick<ClientBase, "query">): Promise<CatalogRows> {
  const session = await client.query<CatalogRows["times"] & { version: string }>(
    `SELECT current_setting('server_version_num') AS version, ${timeSettings} AS settings,
      current_setting('TimeZone') AS zone`,
  );
  const [times] = session.rows;
  assertSupportedVersion(Number.parseInt(times?.version ?? "", 10));

  // Two databases write the same time in the same way only then.
  await client.query("SET search_path TO ''; SET TimeZone TO 'UTC'; SET DateStyle TO 'ISO, MDY'");
  // Several statements in one text give a list of results.
  const results = (await client.query(Object.values(catalogQueries).join(";"))) as unknown as {
    rows: unknown[];
  }[];
  const rows = Object.keys(catalogQueries).map((name, position): [string, unknown] => {
    const found = results[position]?.rows;
    return [name, ownTexts.has(name) ? found : settle(found)];
  });
  return { ...Object.fromEntries(rows), times } as unknown as CatalogRows;
}

/**
 * The server writes `a IN ('x', 'y')` for a varchar in one way when it was typed, and in another when
 * it was created from that. Only the second stays the same from then on.
 */
function settle(value: unknown): unknown {
  if (typeof value === "string") {
    return value.replaceAll(
      /\(ARRAY\[((?:E?'(?:[^']|'')*'::character varying(?:, )?)+)\]\)::text\[\]/g,
      (_, values: string) =>
        `ARRAY[${values.replaceAll(/E?'(?:[^']|'')*'::character varying/g, "($&)::text")}]`,
    );
  }
  if (Array.isArray(value)) return value.map(settle);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, settle(part)]));
}

export function assertSupportedVersion(version: number): void {
  if (Number.isNaN(version) || version < oldestSupportedVersion)
    throw new UnsupportedPostgresVersionError(version);
}
