import { eq } from "drizzle-orm";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import { type AppRecord, db, messages } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { neonBranchOf, supabaseProjectOf } from "#host/cloud/app-links.ts";
import { readNeonTransaction } from "#host/cloud/neon/rows-since.ts";
import { executeNeonSql } from "#host/cloud/neon/sql.ts";
import { storeDbTimestampAtCurrentVersion } from "#host/cloud/neon/timestamps.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";
import { withLabelsFirst } from "#host/cloud/sql/new-labels.ts";
import { executeSupabaseSql, writeSupabaseMigrationFile } from "#host/cloud/supabase/sql.ts";
import type { SqlTag } from "../response-tags/parsers.ts";
import { type ApplyReport, logger } from "./report.ts";

/**
 * Runs each tag on the app's database, also after a failed one. Returns the migration files written,
 * and how many tags have succeeded. What has run does not run again when the answer is approved
 * anew, as after a failed commit.
 */
export async function runSqlTags(
  tags: SqlTag[],
  {
    app,
    messageId,
    requestId,
    report,
  }: { app: AppRecord; messageId: number; requestId: string; report: ApplyReport },
): Promise<{ migrationFiles: string[]; sqlCount: number }> {
  const migrationFiles: string[] = [];
  const project = supabaseProjectOf(app);
  const executed = readExecutedSql(messageId);
  // An undo takes back the data of the development branch, and of no other.
  const isOnDevelopment = neonBranchOf(app)?.branchId === app.neonDevelopmentBranchId;
  if (tags.length > 0 && executed.length === 0 && app.neonDevelopmentBranchId && isOnDevelopment) {
    const { timestamp } = await storeDbTimestampAtCurrentVersion({ appId: app.id });
    db.update(messages).set({ databaseTime: timestamp }).where(eq(messages.id, messageId)).run();
  }
  for (const [index, { content: query, description }] of tags.entries()) {
    if (executed.includes(index)) continue;
    const remember = () => {
      executed.push(index);
      db.update(messages).set({ executedSql: executed }).where(eq(messages.id, messageId)).run();
    };
    await report.attempt("error", `Failed to execute SQL query: ${query}`, async () => {
      const verdict = await judgeSql(query);
      const readOnly = verdict.effect === "reads";
      const guard = verdict.guard ? [verdict.guard] : [];
      if (app.neonProjectId || !project) {
        await withLabelsFirst(verdict.statements, (statements) =>
          runOnNeon([...guard, ...statements], readOnly, app),
        );
        remember();
        return;
      }
      await withLabelsFirst(verdict.statements, (statements) => {
        const text = statements === verdict.statements ? query : statements.join(";\n");
        return executeSupabaseSql({ ...project, query: [...guard, text].join(";\n"), readOnly });
      });
      remember();
      if (!readSettings().enableSupabaseWriteSqlMigration || !verdict.changesSchema) return;
      await report.attempt(
        "error",
        `Failed to write SQL migration file for: ${description ?? query}`,
        async () => {
          const turn = { appId: app.id, requestId };
          const write = (folder: string) => writeSupabaseMigrationFile(folder, query, description);
          const { result } = await writeForTurn(turn, "write-migration", ["supabase"], write);
          migrationFiles.push(result);
        },
      );
    });
  }
  const branch = neonBranchOf(app);
  if (branch && isOnDevelopment && tags.length > 0) {
    const databaseTransaction = await readNeonTransaction(branch).catch(() => null);
    db.update(messages).set({ databaseTransaction }).where(eq(messages.id, messageId)).run();
  }
  if (tags.length > 0) logger.log(`Executed ${executed.length} of ${tags.length} SQL queries`);
  return { migrationFiles, sqlCount: executed.length };
}

function readExecutedSql(messageId: number): number[] {
  const { executedSql } = messages;
  return (
    db.select({ executedSql }).from(messages).where(eq(messages.id, messageId)).get()
      ?.executedSql ?? []
  );
}

async function runOnNeon(statements: string[], readOnly: boolean, app: AppRecord): Promise<string> {
  const branch = neonBranchOf(app);
  if (!branch) {
    throw new VelkrinStudioError(
      "No active Neon branch found for SQL execution. Please select a branch in the Neon integration settings.",
      ErrorKind.Precondition,
    );
  }
  try {
    return await executeNeonSql({ ...branch, statements, readOnly });
  } catch (error) {
    const text = errorMessage(error);
    throw /authentication failed|access token/.test(text)
      ? new VelkrinStudioError(
          `Neon authentication failed. Please reconnect your Neon account in the integration settings. Details: ${text}`,
          ErrorKind.Auth,
        )
      : new VelkrinStudioError(`Neon SQL query failed: ${text}`, ErrorKind.External);
  }
}
