/*
 * Runs the SQL of an approved answer on the app's Supabase or Neon database and keeps its progress
 * in the message row, so that a write that may have run is not repeated by a later approval. The
 * verdict of judgeSql on each tag decides whether it counts as read-only and whether it may still
 * run after a failure. A tag that may write is marked as running before it is sent. At the next
 * start, reportCutSql turns a mark that was left behind into an error in the answer's text.
 */
import { and, eq, isNotNull, isNull } from "drizzle-orm";
import { z } from "zod";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { type AppRecord, db, type MessageRow, messages } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { neonBranchOf, supabaseProjectOf } from "#host/cloud/app-links.ts";
import { readNeonTransaction } from "#host/cloud/neon/changed-since.ts";
import { executeNeonSql } from "#host/cloud/neon/sql.ts";
import { markCurrentVersion } from "#host/cloud/neon/timestamps.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";
import { answerLost, mayHaveRun } from "#host/cloud/sql/lost-answer.ts";
import { withLabelsFirst } from "#host/cloud/sql/new-labels.ts";
import { canTakeBack, sqlPlaceOf } from "#host/cloud/sql-place.ts";
import { executeSupabaseSql, writeSupabaseMigrationFile } from "#host/cloud/supabase/sql.ts";
import { asksOnlyForSql, parseExecuteSqlTags, type SqlTag } from "../response-tags/parsers.ts";
import { updateMessage } from "../records/update-message.ts";
import { ApplyReport, logger } from "./report.ts";

/**
 * Runs at the start. An approval during which the application has ended may have changed the database: the
 * user and the model must not take the answer for one of which nothing was done.
 */
export function reportCutSql(): void {
  const isCut = and(isNull(messages.approvalState), isNotNull(messages.executedSql));
  const cutAnswers = db.select().from(messages).where(isCut).all();
  for (const { id, content, executedSql, sqlRun } of cutAnswers) {
    const tags = parseExecuteSqlTags(content);
    // Index -1 matches no tag, so an answer without a running mark gets no error text.
    const cut = tags[sqlRun?.running ?? -1];
    const report = new ApplyReport();
    if (cut)
      report.add(
        "error",
        mayHaveRun(cut.content),
        "The application ended before the database had answered.",
      );
    // Anything else that it asks for still waits.
    const hasEnded = executedSql?.length === tags.length && asksOnlyForSql(content);
    // The running tag already counts in executedSql. With three tags and a cut at index 1 the list
    // is [0, 1], so the answer stays open, and approving it again runs only tag 2. Clearing
    // `running` keeps the next start from adding the error twice.
    updateMessage(id, {
      content: cut ? `${content}\n\n${report.format()}` : content,
      ...(sqlRun && { sqlRun: { ...sqlRun, running: undefined } }),
      ...(hasEnded && { approvalState: "approved" }),
    });
  }
}

/**
 * Runs each tag on the app's database. After a failed one only those run that keep all data: the copy of a
 * table may have failed that is dropped next. Returns the migration files written, and how many tags have
 * succeeded. What has run does not run again when the answer is approved anew, as after a failed commit.
 */
export async function runSqlTags(
  tags: SqlTag[],
  {
    app,
    messageId,
    requestId,
    report,
  }: { app: AppRecord; messageId: number; requestId: string; report: ApplyReport },
): Promise<{ migrationFiles: string[]; sqlCount: number; changesData: boolean }> {
  const migrationFiles: string[] = [];
  const project = supabaseProjectOf(app);
  // An app that is linked to neither database takes the Neon path too, where runOnNeon throws and
  // asks for a branch.
  const isOnNeon = !!app.neonProjectId || !project;
  const earlier = readEarlierRun(messageId);
  const executed = earlier?.executedSql ?? [];
  const note = (change: Partial<MessageRow>) =>
    db.update(messages).set(change).where(eq(messages.id, messageId)).run();
  const verdicts = await Promise.all(tags.map(({ content }) => judgeSql(content)));
  // Null if all tags only read: then neither a version nor a database time is recorded, and
  // changesData is false.
  const place = verdicts.every(({ effect }) => effect === "reads") ? null : sqlPlaceOf(app);
  const isUndoable = place !== null && canTakeBack(app, place);
  const path = resolveAppDirectory(app);
  const version = place && (await gitResolveRef({ path }).catch(() => null));
  // A repeated approval keeps the time and transactions of the first one, since an undo has to
  // reach back before the first statement that ran, not only before the remaining ones.
  let databaseTime = earlier?.databaseTime ?? null;
  let transactions = databaseTime ? earlier?.sqlRun?.transactions : undefined;
  if (isUndoable && !databaseTime) {
    const moment = await markCurrentVersion(app);
    databaseTime = moment.time;
    transactions = { before: moment.transaction, own: [] };
  }
  let hasFailed = false;
  for (const [index, { content: query, description }] of tags.entries()) {
    if (executed.includes(index)) continue;
    const verdict = verdicts[index]!;
    const readOnly = verdict.effect === "reads";
    // A read whose answer is lost counts as an ordinary failure, since running it again changes
    // nothing.
    const isLost = (error: unknown) => !readOnly && errorMessage(error).includes(answerLost);
    const describeFailure = (error: unknown) =>
      isLost(error) ? mayHaveRun(query) : `Failed to execute SQL query: ${query}`;
    const guard = verdict.guard ? [verdict.guard] : [];
    // With an index this marks that tag as running, without one it clears the mark. For a read
    // only the list of executed tags is saved.
    const remember = (running?: number) => {
      const run = { at: Date.now(), version, transactions, running };
      const sqlRun = !readOnly && place && { ...place, ...run };
      note({ executedSql: executed, ...(sqlRun && { databaseTime, sqlRun }) });
    };
    const run = async (statements: string[]) => {
      const all = [...guard, ...statements];
      if (!isOnNeon) {
        // The same array means that the query runs whole, so its text is sent as written. Any
        // other list of statements has to be joined.
        const text = statements === verdict.statements ? query : statements.join(";\n");
        await executeSupabaseSql({ ...project, query: [...guard, text].join(";\n"), readOnly });
      } else if (readOnly || !transactions) await runOnNeon(all, readOnly, app);
      else transactions.own.push(...(await runNamed(all, app)));
    };
    const hasSucceeded = await report.attempt("error", describeFailure, async () => {
      if (hasFailed && verdict.effect === "unknown")
        throw new VelkrinStudioError(
          "It was not run, since it may change or delete data, and SQL before it has failed.",
          ErrorKind.Precondition,
        );
      // Unless it has surely failed, nothing may repeat the SQL, and an undo has to take it back.
      const former = readEarlierRun(messageId);
      executed.push(index);
      // Must be saved before anything is sent: after a crash this mark is all that tells
      // reportCutSql which tag was cut.
      if (!readOnly) remember(index);
      const failure = await withLabelsFirst(verdict.statements, run).catch((error: unknown) => {
        // A lost answer is returned, not thrown. The tag thus stays in the list and its migration
        // file is still written, before the error is thrown below and the tag counts as failed.
        if (isLost(error)) return error;
        // Here the tag has surely failed, so the list and the row go back to what they held before
        // it, and a later approval tries it again.
        executed.pop();
        note({ ...former });
        throw error;
      });
      // Besides clearing the mark, this saves the transactions that `run` has added to `own`
      // meanwhile.
      remember();
      if (!isOnNeon && readSettings().enableSupabaseWriteSqlMigration && verdict.changesSchema)
        await report.attempt(
          "error",
          `Failed to write SQL migration file for: ${description ?? query}`,
          async () => {
            const turn = { appId: app.id, requestId };
            const write = (folder: string) =>
              writeSupabaseMigrationFile(folder, query, description);
            const { result } = await writeForTurn(turn, "write-migration", ["supabase"], write);
            migrationFiles.push(result);
          },
        );
      if (failure) throw failure;
    });
    // Stays true for all later tags: a success in between does not let those of unknown effect run
    // again.
    hasFailed ||= !hasSucceeded;
  }
  const branch = neonBranchOf(app);
  if (branch && isUndoable)
    note({ databaseTransaction: await readNeonTransaction(branch).catch(() => null) });
  if (tags.length > 0) logger.log(`Executed ${executed.length} of ${tags.length} SQL queries`);
  // The count includes tags that ran in an earlier approval and those whose answer was lost.
  return { migrationFiles, sqlCount: executed.length, changesData: place !== null };
}

function readEarlierRun(messageId: number) {
  const { executedSql, databaseTime, sqlRun } = messages;
  return db
    .select({ executedSql, databaseTime, sqlRun })
    .from(messages)
    .where(eq(messages.id, messageId))
    .get();
}

/** Returns the transaction in which the statements have run, if that can be told. */
async function runNamed(statements: string[], app: AppRecord): Promise<string[]> {
  // It names the transaction in which it runs itself, so it has to be sent together with the
  // statements.
  const name = "SELECT pg_current_xact_id()::xid::text AS transaction";
  try {
    const [row] = transactionSchema.parse(
      parseJson(await runOnNeon([...statements, name], false, app)),
    );
    return row ? [row.transaction] : [];
  } catch (error) {
    // Some, such as CREATE INDEX CONCURRENTLY, only run alone.
    if (statements.length > 1 || !/transaction (block|termination)/.test(errorMessage(error)))
      throw error;
    // The one statement has refused to share a transaction, so it is sent again without the query
    // for the name. With a guard there are two statements, and the error is passed on instead.
    await runOnNeon(statements, false, app);
    return [];
  }
}

/**
 * The SQL has already run when this parses, so an unexpected shape gives no transaction rather
 * than an error that would make the tag look failed.
 */
const transactionSchema = z.array(z.object({ transaction: z.string() })).catch([]);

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
    // Both messages must keep the original text, since isLost and runNamed search it for their own
    // phrases.
    throw /authentication failed|access token/.test(text)
      ? new VelkrinStudioError(
          `Neon authentication failed. Please reconnect your Neon account in the integration settings. Details: ${text}`,
          ErrorKind.Auth,
        )
      : new VelkrinStudioError(`Neon SQL query failed: ${text}`, ErrorKind.External);
  }
}
