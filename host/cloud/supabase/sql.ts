import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { generateRandomName } from "#bridge/shared/random-name.ts";
import { writeProjectFile } from "#host/base/project-folder.ts";
import type { SupabaseProject } from "../app-links.ts";
import { explainLostAnswer } from "../sql/lost-answer.ts";
import { urlPath } from "../url-path.ts";
import { requestSupabase } from "./client.ts";

const migrationsFolder = "supabase/migrations";
const maxNameLength = 200;

/**
 * Runs one or several statements in one transaction. The answer is normally the list of the last
 * one's rows.
 */
export function executeSupabaseSql({
  supabaseProjectId,
  organizationSlug,
  query,
  readOnly = false,
}: SupabaseProject & { query: string; readOnly?: boolean }): Promise<unknown> {
  return requestSupabase(organizationSlug, {
    action: "run query",
    method: "POST",
    path: urlPath`/v1/projects/${supabaseProjectId}/database/query`,
    body: { query: readOnly ? `SET TRANSACTION READ ONLY;\n${query}` : query },
  }).catch(explainLostAnswer);
}

/**
 * Records SQL under the next number, which counts on from the times by which Supabase's own tools name their
 * files: all are run in the order of their names. Returns the new file's path in the app.
 */
export async function writeSupabaseMigrationFile(
  appPath: string,
  sql: string,
  description?: string,
): Promise<string> {
  const names = await readdir(join(appPath, migrationsFolder)).catch(() => []);
  const numbers = names.map((name) => Number(/^(\d{4,})_/.exec(name)?.[1] ?? -1));
  const number = String(Math.max(-1, ...numbers) + 1).padStart(4, "0");
  const name = (description || generateRandomName()).toLowerCase().replaceAll(/\W+/g, "_");
  const path = `${migrationsFolder}/${number}_${name.slice(0, maxNameLength)}.sql`;
  await writeProjectFile(appPath, path, sql);
  return path;
}
