// What keeps a test user apart from the project's real data. Nothing here throws.
import { z } from "zod";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { SupabaseProject } from "../app-links.ts";
import { executeSupabaseSql } from "./sql.ts";

const logger = createLogger("supabase_test_user");

const unprotectedTablesQuery = `SELECT relname AS table_name FROM pg_class
WHERE relnamespace = 'public'::regnamespace AND relkind = 'r' AND NOT relrowsecurity ORDER BY 1`;
/** A profile may have no other column for its user than its key. */
const ownerColumnsQuery = `SELECT table_name, column_name FROM information_schema.columns
WHERE table_schema = 'public' AND column_name IN ('user_id', 'owner_id', 'created_by', 'author_id', 'uid')
UNION SELECT relname, attname FROM pg_constraint f
JOIN pg_constraint p ON p.conrelid = f.conrelid AND p.contype = 'p' AND p.conkey = f.conkey
JOIN pg_class t ON t.oid = f.conrelid
JOIN pg_attribute a ON a.attrelid = t.oid AND a.attnum = f.conkey[1]
WHERE f.contype = 'f' AND f.confrelid = to_regclass('auth.users') AND relnamespace = 'public'::regnamespace`;
/** What refers to nothing any more after a deletion stays. */
const referencesQuery = `SELECT source.relname AS table_name, a.attname AS column_name,
  target.relname AS target_table, b.attname AS target_column
FROM pg_constraint c
JOIN pg_class source ON source.oid = c.conrelid
JOIN pg_class target ON target.oid = c.confrelid
JOIN pg_attribute a ON a.attrelid = c.conrelid AND a.attnum = c.conkey[1]
JOIN pg_attribute b ON b.attrelid = c.confrelid AND b.attnum = c.confkey[1]
WHERE c.contype = 'f' AND c.confdeltype NOT IN ('n', 'd') AND cardinality(c.conkey) = 1
  AND source.relnamespace = 'public'::regnamespace AND target.relnamespace = 'public'::regnamespace`;

const tablesSchema = z.array(z.object({ table_name: z.string() }));
const columnSchema = z.object({ table_name: z.string(), column_name: z.string() });
const referenceSchema = columnSchema.extend({
  target_table: z.string(),
  target_column: z.string(),
});
type Reference = z.infer<typeof referenceSchema>;
/** Names in both are plain identifiers. */
interface Rows {
  table: string;
  condition: string;
}
const isPlainIdentifier = (name: string) => /^[A-Za-z_]\w*$/.test(name);

export interface RlsCheckResult {
  tablesWithoutRls: string[];
  /** The check could not be made. */
  unverified?: true;
}

export async function checkSupabaseRls(project: SupabaseProject): Promise<RlsCheckResult> {
  if (isEndToEndBuild()) return { tablesWithoutRls: [] };
  try {
    const rows = await executeSupabaseSql({ ...project, query: unprotectedTablesQuery });
    return { tablesWithoutRls: tablesSchema.parse(rows).map((row) => row.table_name) };
  } catch (error) {
    logger.warn(`Could not verify Row-Level Security for ${project.supabaseProjectId}:`, error);
    return { tablesWithoutRls: [], unverified: true };
  }
}

/** `userId` must be a UUID. */
export async function deleteRowsOwnedBy(project: SupabaseProject, userId: string): Promise<void> {
  const owners = await readNames(project, ownerColumnsQuery, columnSchema);
  const owned = owners.map(({ table_name: table, column_name: column }) => ({
    table,
    condition: `"${column}" = '${userId}'`,
  }));
  const left = await deleteRows(project, owned);
  if (left.length === 0) return;
  // The lines of an order belong to nobody by themselves, and would keep it, and with it the user, for good.
  const references = await readNames(project, referencesQuery, referenceSchema);
  const parts = references.filter(({ table_name: table }) =>
    owned.every((rows) => rows.table !== table),
  );
  await deleteRows(project, left.flatMap((rows) => withParts(rows, parts)).toReversed());
}

async function readNames<Names extends Record<string, string>>(
  project: SupabaseProject,
  query: string,
  schema: z.ZodType<Names>,
): Promise<Names[]> {
  try {
    const rows = z.array(schema).parse(await executeSupabaseSql({ ...project, query }));
    return rows.filter((row) => Object.values(row).every(isPlainIdentifier));
  } catch (error) {
    logger.warn("Could not discover owner columns for cleanup:", error);
    return [];
  }
}

/** These rows, then those that refer to them, then those that refer to these. */
function withParts(rows: Rows, references: readonly Reference[]): Rows[] {
  const all = [rows];
  const followed = new Set<Reference>();
  for (const { table, condition } of all)
    for (const reference of references) {
      if (reference.target_table !== table || followed.has(reference)) continue;
      followed.add(reference);
      const { table_name, column_name, target_column } = reference;
      const targets = `SELECT "${target_column}" FROM public."${table}" WHERE ${condition}`;
      all.push({ table: table_name, condition: `"${column_name}" IN (${targets})` });
    }
  return all;
}

/** Returns what could not be deleted. */
async function deleteRows(project: SupabaseProject, all: readonly Rows[]): Promise<Rows[]> {
  let left = [...all];
  // Rows that others refer to can go only after those.
  for (let before = Infinity; left.length < before;) {
    before = left.length;
    const failed: Rows[] = [];
    for (const rows of left) {
      const query = `DO $velkrin_studio_cleanup$ BEGIN
  DELETE FROM public."${rows.table}" WHERE ${rows.condition};
END $velkrin_studio_cleanup$;`;
      await executeSupabaseSql({ ...project, query }).catch((error: unknown) => {
        logger.warn(`Best-effort cleanup of public.${rows.table} for test user failed:`, error);
        failed.push(rows);
      });
    }
    left = failed;
  }
  return left;
}
