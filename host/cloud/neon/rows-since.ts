import type { NeonBranch } from "../app-links.ts";
import { getNeonConnectionUri } from "./branches.ts";
import { queryNeon } from "./sql.ts";

/** Names the latest transaction of a database, for `countNeonRowsSince`. */
export async function readNeonTransaction(branch: NeonBranch): Promise<string> {
  const uri = await getNeonConnectionUri(branch);
  const [row] = await queryNeon(uri, ["SELECT pg_current_xact_id()::xid::text AS transaction"]);
  return String(row?.transaction);
}

/** How many rows of all tables were entered or changed after a transaction. */
export async function countNeonRowsSince(branch: NeonBranch, transaction: string): Promise<number> {
  const since = BigInt(transaction);
  const count = `format('SELECT count(*) FROM %s WHERE age(xmin) < age(''${since}''::xid)', oid::regclass)`;
  const query = `
    SELECT sum((xpath('//count/text()', query_to_xml(${count}, false, true, '')))[1]::text::bigint) AS rows
    FROM pg_class
    WHERE relkind = 'r' AND has_table_privilege(oid, 'SELECT')
      AND relnamespace::regnamespace::text !~ '^(pg_|information_schema)'`;
  const [row] = await queryNeon(await getNeonConnectionUri(branch), [query]);
  return Number(row?.rows);
}
