// What keeps a test user apart from the project's real data. Nothing here throws.
import { z } from "zod";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { SupabaseProject } from "../app-links.ts";
import { executeSupabaseSql } from "./sql.ts";

const logger = createLogger("supabase_test_user");

const unprotectedTablesQuery = `SELECT relname AS table_name FROM pg_class
WHERE relnamespace = 'public'::regnamespace AND relkind = 'r' AND NOT relrowsecurity ORDER BY 1`;
const ownerColumnsQuery = `SELECT table_name, column_name FROM information_schema.columns
WHERE table_schema = 'public' AND column_name IN ('user_id', 'owner_id', 'created_by', 'author_id', 'uid')`;

const tablesSchema = z.array(z.object({ table_name: z.string() }));
const columnsSchema = z.array(z.object({ table_name: z.string(), column_name: z.string() }));
type OwnerColumn = z.infer<typeof columnsSchema>[number];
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
  const columns = await executeSupabaseSql({ ...project, query: ownerColumnsQuery })
    .then((rows) => columnsSchema.parse(rows))
    .catch((error: unknown) => {
      logger.warn("Could not discover owner columns for cleanup:", error);
      return [];
    });
  let left = columns.filter((column) => Object.values(column).every(isPlainIdentifier));
  // Rows that others refer to can go only after those.
  for (let before = Infinity; left.length < before;) {
    before = left.length;
    const failed: OwnerColumn[] = [];
    for (const owner of left) {
      const { table_name: table, column_name: column } = owner;
      const query = `DO $velkrin_studio_cleanup$ BEGIN
  EXECUTE format('DELETE FROM public.%I WHERE %I = %L', '${table}', '${column}', '${userId}');
END $velkrin_studio_cleanup$;`;
      await executeSupabaseSql({ ...project, query }).catch((error: unknown) => {
        logger.warn(
          `Best-effort cleanup of public.${table}.${column} for test user failed:`,
          error,
        );
        failed.push(owner);
      });
    }
    left = failed;
  }
}
