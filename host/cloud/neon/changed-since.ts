import type { NeonBranch } from "../app-links.ts";
import { getNeonConnectionUri } from "./branches.ts";
import { queryNeon } from "./sql.ts";

/** Names the latest transaction of a database, for `findNeonChangesSince`. */
export async function readNeonTransaction(branch: NeonBranch): Promise<string> {
  const uri = await getNeonConnectionUri(branch);
  const [row] = await queryNeon(uri, ["SELECT pg_current_xact_id()::xid::text AS transaction"]);
  return String(row?.transaction);
}

/** Others than the user have PostgreSQL's schemas, our notes for migrations, and what an extension brings. */
const isOfUser = (catalog: string, namespace: string) =>
  `${namespace}::regnamespace::text !~ '^(pg_|information_schema|morvint_studio)'
      AND oid NOT IN (SELECT objid FROM pg_depend WHERE classid = '${catalog}'::regclass AND deptype = 'e')`;

/** Catalogs whose rows belong to a table, with the column that names it. */
const partsOfTables = {
  pg_attribute: "attrelid",
  pg_attrdef: "adrelid",
  pg_constraint: "conrelid",
  pg_index: "indrelid",
  pg_policy: "polrelid",
  pg_trigger: "tgrelid",
};

/** The answer's own SQL: what it has made is no loss. */
export interface OwnTransactions {
  /** The latest one before. */
  before: string;
  own: string[];
}

const ageOf = (transaction: string) => `age('${BigInt(transaction)}'::xid)`;

/**
 * How many rows were entered or changed after a transaction, or meanwhile by others, and what was created or
 * changed beside them.
 */
export async function findNeonChangesSince(
  branch: NeonBranch,
  transaction: string,
  { before, own }: OwnTransactions = { before: transaction, own: [] },
): Promise<{ rows: number; objects: string[] }> {
  const start = ageOf(transaction);
  const isOfOthers = own.map((one) => ` AND age(xmin) <> ${ageOf(one)}`).join("");
  const condition = `age(xmin) < ${ageOf(before)}${isOfOthers}`;
  const count = `format('SELECT count(*) FROM %s WHERE ${condition.replaceAll("'", "''")}', oid::regclass)`;
  const rows = `
    SELECT sum((xpath('//count/text()', query_to_xml(${count}, false, true, '')))[1]::text::bigint)
    FROM pg_class
    WHERE relkind = 'r' AND has_table_privilege(oid, 'SELECT') AND ${isOfUser("pg_class", "relnamespace")}`;
  const changedTables = Object.entries(partsOfTables).map(
    ([catalog, table]) => `SELECT ${table} FROM ${catalog} WHERE age(xmin) < ${start}`,
  );
  const objects = `
    SELECT oid::regclass::text AS name FROM pg_class
    WHERE relkind IN ('r', 'p', 'v', 'm', 'f') AND ${isOfUser("pg_class", "relnamespace")}
      AND (age(xmin) < ${start} OR oid IN (${changedTables.join(" UNION ALL ")}))
    UNION SELECT oid::regtype::text FROM pg_type
    WHERE typtype IN ('e', 'd') AND ${isOfUser("pg_type", "typnamespace")}
      AND (age(xmin) < ${start} OR oid IN (SELECT enumtypid FROM pg_enum WHERE age(xmin) < ${start}))
    UNION SELECT oid::regprocedure::text FROM pg_proc
    WHERE age(xmin) < ${start} AND ${isOfUser("pg_proc", "pronamespace")}
    UNION SELECT extname::text FROM pg_extension WHERE age(xmin) < ${start}`;
  const [row] = await queryNeon(await getNeonConnectionUri(branch), [
    `SELECT (${rows}) AS rows, (SELECT json_agg(name ORDER BY name) FROM (${objects}) AS changed) AS objects`,
  ]);
  return { rows: Number(row?.rows), objects: (row?.objects ?? []) as string[] };
}
