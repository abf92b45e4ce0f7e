/*
 * Reads a whole PostgreSQL schema through a client and returns it as one model object. The server
 * version is checked first, then the catalog queries run one after another, and the selection of
 * schemas is applied in memory at the end. Tables are put together from five queries whose rows
 * are matched by table oid. Sequence numbers travel as text and become bigint here, for sequences
 * and for identity columns alike.
 */
import { UnsupportedPostgresVersionError } from "../errors.ts";
import type {
  CheckConstraint,
  Column,
  ColumnIdentity,
  Policy,
  PostgresSchema,
  Sequence,
  SequenceOptions,
  Table,
  TablePrivilege,
} from "../model.ts";
import * as objectQueries from "./object-queries.ts";
import { type SchemaSelection, selectSchemaObjects } from "./select-objects.ts";
import * as tableQueries from "./table-queries.ts";

/**
 * The only thing needed from a database driver. Rows are untyped, and their shape rests on the
 * column aliases in the SQL.
 */
export interface CatalogClient {
  query(sql: string): Promise<{ rows: unknown[] }>;
}

/**
 * Derived from SequenceOptions, so a new option counts as text here unless it is excluded like
 * cycle.
 */
type SequenceOptionsRow = Record<Exclude<keyof SequenceOptions, "cycle">, string> & {
  cycle: boolean;
};
type SequenceRow = Omit<Sequence, keyof SequenceOptions> & { options: SequenceOptionsRow };
/**
 * Null for a column that is not an identity column.
 */
type ColumnRow = Omit<Column, "identity"> & {
  identity: { type: ColumnIdentity["type"]; options: SequenceOptionsRow } | null;
};
type TableRow = Omit<Table, "columns" | "checkConstraints" | "policies" | "privileges">;

/**
 * In the form of server_version_num, where version 14.0 is 140000; a 13.x server reports 13xxxx
 * and is refused.
 */
const oldestSupportedVersion = 140_000;

/** Reads the selected schemas, without what belongs to an extension. */
export async function introspectPostgresSchema(
  client: CatalogClient,
  selection: SchemaSelection,
): Promise<PostgresSchema> {
  await assertSupportedPostgresVersion(client);
  const all: PostgresSchema = {
    namedSchemas: await read(client, objectQueries.namedSchemasQuery),
    extensions: await read(client, objectQueries.extensionsQuery),
    enums: await read(client, objectQueries.enumsQuery),
    tables: await readTables(client),
    indexes: await read(client, objectQueries.indexesQuery),
    foreignKeyConstraints: await read(client, objectQueries.foreignKeysQuery),
    sequences: (await read<SequenceRow>(client, objectQueries.sequencesQuery)).map(withOptions),
    functions: await read(client, objectQueries.functionsQuery),
    procedures: await read(client, objectQueries.proceduresQuery),
    triggers: await read(client, objectQueries.triggersQuery),
    views: await read(client, objectQueries.viewsQuery),
    materializedViews: await read(client, objectQueries.materializedViewsQuery),
  };
  // Filtering comes last, so the queries need no parameters and the names of schemas never enter
  // the SQL.
  return selectSchemaObjects(all, selection);
}

export async function assertSupportedPostgresVersion(client: CatalogClient): Promise<void> {
  const [row] = await read<{ server_version_num?: string }>(client, "SHOW server_version_num");
  // A missing row or value parses to NaN, which would pass the comparison with the minimum and
  // therefore has its own test.
  const version = Number.parseInt(row?.server_version_num ?? "", 10);
  if (Number.isNaN(version) || version < oldestSupportedVersion)
    throw new UnsupportedPostgresVersionError(version);
}

async function readTables(client: CatalogClient): Promise<Table[]> {
  const checks = await readByTable<CheckConstraint>(client, tableQueries.checkConstraintsQuery);
  const policies = await readByTable<Policy>(client, tableQueries.policiesQuery);
  const privileges = await readByTable<TablePrivilege>(client, tableQueries.privilegesQuery);
  const columns = await readByTable<ColumnRow>(client, tableQueries.columnsQuery);
  const tables = await read<TableRow & { tableOid: number }>(client, tableQueries.tablesQuery);
  // The oid only links the rows and is removed here, since it differs between databases and would
  // make equal tables look different. A table without an entry in a map gets an empty list.
  return tables.map(({ tableOid, ...table }) => ({
    ...table,
    columns: (columns.get(tableOid) ?? []).map((column) => ({
      ...column,
      identity: column.identity && withOptions(column.identity),
    })),
    checkConstraints: checks.get(tableOid) ?? [],
    policies: policies.get(tableOid) ?? [],
    privileges: privileges.get(tableOid) ?? [],
  }));
}

/** Each query names its columns after the fields of its record. */
async function read<Row>(client: CatalogClient, query: string): Promise<Row[]> {
  // The cast is not checked at run time: an alias that differs from its field leaves that field
  // undefined.
  return (await client.query(query)).rows as Row[];
}

async function readByTable<Row>(client: CatalogClient, query: string): Promise<Map<number, Row[]>> {
  const byTable = new Map<number, Row[]>();
  // Rows are appended in the order of the query, which keeps table columns in their catalog order.
  for (const { tableOid, ...row } of await read<Row & { tableOid: number }>(client, query))
    byTable.set(tableOid, [...(byTable.get(tableOid) ?? []), row as Row]);
  return byTable;
}

/**
 * A bigint sequence may end at 9223372036854775807, beyond what a number holds exactly, so the
 * texts go straight to BigInt. The nested options become fields of the record itself.
 */
function withOptions<Row extends { options: SequenceOptionsRow }>({ options, ...rest }: Row) {
  return {
    ...rest,
    startValue: BigInt(options.startValue),
    increment: BigInt(options.increment),
    maxValue: BigInt(options.maxValue),
    minValue: BigInt(options.minValue),
    cacheSize: BigInt(options.cacheSize),
    cycle: options.cycle,
  };
}
