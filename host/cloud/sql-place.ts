import type { SqlPlace } from "#bridge/shared/data-return.ts";
import { envLocalName, parseEnvFile } from "#host/apps/env-file.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import type { AppRecord, MessageRow } from "#host/core/database/index.ts";
import { neonBranchOf, supabaseProjectOf } from "./app-links.ts";
import { branchTypeOfBranch } from "./neon/branches.ts";

/** Where SQL of the app's chats runs. */
export function sqlPlaceOf(app: AppRecord): SqlPlace | null {
  const branch = neonBranchOf(app);
  if (branch) {
    const isProduction = branchTypeOfBranch(app, branch.branchId) === "production";
    return { service: "Neon", database: branch.branchId, isProduction };
  }
  const project = app.neonProjectId ? undefined : supabaseProjectOf(app);
  if (!project) return null;
  const database = project.supabaseProjectId;
  // The main branch is its own parent, once the user has chosen it again.
  const isProduction = (app.supabaseParentProjectId ?? database) === database;
  return { service: "Supabase", database, isProduction };
}

const databaseUrl =
  /^(?:postgres|mysql|mariadb|mongodb|mssql|sqlserver|libsql|redis)[a-z\d+]*:\/\//;

/** Also one that the user has set up himself. That of SQLite is a file of the project. */
export async function hasDatabase(app: AppRecord): Promise<boolean> {
  if (sqlPlaceOf(app)) return true;
  const folder = resolveAppDirectory(app);
  const read = (name: string) => readProjectText(folder, name).catch(() => null);
  const texts = await Promise.all([".env", envLocalName].map(read));
  return texts.some((text) =>
    parseEnvFile(text ?? "").some(({ value }) => databaseUrl.test(value)),
  );
}

/** Many servers run new migrations as soon as they start, and none takes back one whose file is gone. */
export const isMigration = (file: string): boolean => /\.sql$|(?:^|\/)migrat/i.test(file);

/**
 * Whether what SQL changes in the database can be taken back. Only Neon has a history, and of an app's
 * branches only the development branch goes back: the others belong to its customers, or to nobody
 * that we know.
 */
export const canTakeBack = (app: AppRecord, { service, database }: SqlPlace): boolean =>
  service === "Neon" && database === app.neonDevelopmentBranchId;

/** The user has left the development branch for another one, as to see the data of the customers. */
export const isAwayFromDevelopment = (app: AppRecord): boolean =>
  app.neonDevelopmentBranchId !== null &&
  neonBranchOf(app)?.branchId !== app.neonDevelopmentBranchId;

/** Whether a row that SQL adds, such as an example, appears among those of customers. */
export const hasCustomersRows = (app: AppRecord): boolean =>
  sqlPlaceOf(app)?.isProduction === true || app.selectedDatabaseBranchType === "development";

type Answer = Pick<MessageRow, "executedSql" | "sqlRun" | "databaseTime">;

/** The database that an answer has changed; null if it has changed none, or that was taken back. */
export function changedPlaceOf(app: AppRecord, answer: Answer): SqlPlace | null {
  const { executedSql, sqlRun, databaseTime } = answer;
  if (!executedSql?.length) return null;
  if (sqlRun) {
    const { service, database, isProduction } = sqlRun;
    return { service, database, isProduction };
  }
  if (!databaseTime) return null;
  // Of an earlier release, which kept the time for the development branch alone.
  const database = app.neonDevelopmentBranchId;
  return database ? { service: "Neon", database, isProduction: false } : null;
}
