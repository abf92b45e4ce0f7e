import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { eq, sql } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { folderOfApp, hasVersions, markAsBuilt } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { type AppRecord, chats, db, messages } from "#host/core/database/index.ts";
import { isRebasePausedByUser, requireCurrentBranch } from "#host/git/merges.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import { announcePreviewProxy } from "#host/runner/servers/preview-proxy.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { supabaseProjectOf } from "#host/cloud/app-links.ts";
import { markDatabaseBeforeChange } from "#host/cloud/neon/timestamps.ts";
import { packageFiles } from "#host/apps/changed-files.ts";
import { noteAppliedChanges } from "../known-files/known-files.ts";
import { loadReplaced } from "../known-files/replaced-texts.ts";
import { findAnswer, titleOfPrompt } from "../records/find-answer.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import * as tags from "../response-tags/parsers.ts";
import { assertSparesMissions, changeFiles, listReplacedPaths } from "./change-files.ts";
import { type Commit, commitChanges } from "./commit.ts";
import { EdgeFunctionSync } from "./edge-functions.ts";
import { installDependencies } from "./install-dependencies.ts";
import { locateUndoable } from "./locate.ts";
import { ApplyReport, logger } from "./report.ts";
import { runSqlTags } from "./run-sql.ts";
import { takeBackAttempt } from "./take-back-attempt.ts";

/** Empty when there was nothing to apply: the message is gone, or has been applied before. */
export interface ResponseActionsResult {
  updatedFiles?: boolean;
  extraFiles?: string[];
  extraFilesError?: string;
  warningMessages?: string[];
  /** The answer was refused, or applying it stopped; the message is not marked approved. */
  error?: string;
  /** Stopped before anything was changed. */
  wasCancelled?: boolean;
}

interface ApplyOptions {
  /** The assistant message in which the caller has stored the response. */
  messageId: number;
  /** Names the version; the user's prompt does so when it is absent. */
  chatSummary?: string | undefined;
  /** Is of no effect once the first change has begun: to stop in between would leave half of them. */
  signal?: AbortSignal;
}

interface Application extends ApplyOptions {
  /** Names the turn that gave the answer. */
  requestId: string;
  response: string;
  app: AppRecord;
  answer: NonNullable<ReturnType<typeof findAnswer>>;
  report: ApplyReport;
}

/** One approval or rejection of a chat at a time, so that no answer's SQL runs twice. */
export function withApprovalLock<T>(chatId: number, work: () => Promise<T> | T): Promise<T> {
  return withKeyedLock(`approve-answer:${chatId}`, work);
}

/**
 * Carries out the tags of a finished answer and commits the result. Single tags that fail are
 * appended to the message as output tags, and the rest is still applied.
 */
export function processFullResponseActions(
  response: string,
  chatId: number,
  options: ApplyOptions,
): Promise<ResponseActionsResult> {
  return withApprovalLock(chatId, async () => {
    logger.log("processFullResponseActions for chatId", chatId);
    const app = db.query.chats
      .findFirst({ where: eq(chats.id, chatId), with: { app: true } })
      .sync()?.app;
    const message = findAnswer(chatId, options.messageId);
    if (!app || !message) {
      logger.error(
        app
          ? `No message found for ID: ${options.messageId}`
          : `No app found for chat ID: ${chatId}`,
      );
      return {};
    }
    if (message.approvalState === "approved") return {};

    const refusal = await refuseUnsafeChanges(response, app);
    if (refusal) return { error: refusal };
    await markDatabaseBeforeChange(app);

    // Messages of earlier versions have no name for their turn.
    const requestId = message.requestId ?? randomUUID();
    const report = new ApplyReport();
    const chatSummary = options.chatSummary ?? titleOfPrompt(chatId, message.id);
    const result = await apply({
      ...options,
      chatSummary,
      requestId,
      response,
      app,
      report,
      answer: message,
    }).catch((error: unknown): ResponseActionsResult => {
      if (error === options.signal?.reason) return { wasCancelled: true };
      logger.error("Error processing files:", error);
      return { error: errorMessage(error) };
    });
    appendToMessage(message.id, report.format());
    const warningMessages = [...report.warningMessages];
    return warningMessages.length > 0 ? { ...result, warningMessages } : result;
  });
}

async function refuseUnsafeChanges(response: string, app: AppRecord): Promise<string | undefined> {
  const appPath = resolveAppDirectory(app);
  try {
    const makesVersion =
      tags.summarizeResponseActions(response) !== "" && hasVersions(app.id, appPath);
    // Without a branch, the version would soon be lost. Where a rebase has stopped, it would swallow the commit that waits.
    if (makesVersion && !(await isRebasePausedByUser({ path: appPath })))
      await requireCurrentBranch({ path: appPath }, "apply the answer");
    for (const path of tags.parseDeleteTags(response)) await locateUndoable(appPath, path);
    for (const { from } of tags.parseRenameTags(response)) await locateUndoable(appPath, from);
    await assertSparesMissions(response, appPath);
    return undefined;
  } catch (error) {
    logger.error("Refusing an unsafe answer:", error);
    const skipped = tags.summarizeResponseActions(response);
    return `${errorMessage(error)} No actions from this response were applied. Skipped: ${skipped}.`;
  }
}

async function apply(application: Application): Promise<ResponseActionsResult> {
  const { response, app, messageId, requestId, report, signal } = application;
  let outcome: FilesOutcome = { updatedFiles: false };
  let hasBegun = false;
  const begin = () => {
    if (!hasBegun) signal?.throwIfAborted();
    hasBegun = true;
  };

  const hasDatabase = app.neonProjectId || app.supabaseProjectId;
  const allSql = tags.parseExecuteSqlTags(response);
  const sqlTags = hasDatabase ? allSql : [];
  if (allSql.length > sqlTags.length)
    report.add("error", "The SQL was not run", "No database is connected to this app.");
  const executed = await runSql(sqlTags, application, begin);

  // An answer that only talks must not wait for whatever else is working on the repository.
  if (tags.summarizeResponseActions(response) !== "") {
    const packages = tags.parseAddDependencyTags(response);
    const install = { packages, messageId, appId: app.id, requestId };
    if (packages.length > 0) begin();
    const installed = await installDependencies(install, report);
    outcome = await applyToFiles(application, {
      ...executed,
      installed,
      begin,
    });
  }

  if (outcome.updatedFiles) {
    markAsBuilt(app.id);
    publishInvalidations([{ family: "problems", appId: app.id }]);
  }
  if (executed.changesData) {
    // The SQL may have changed what the pages show. One that takes changed files over would not ask for it.
    const run = runningApps.get(app.id);
    if (run) announcePreviewProxy(run);
  }
  const { commitHash, ...result } = outcome;
  logger.log("mark as approved: hasChanges", result.updatedFiles);
  if (!commitHash) markApproved(messageId);
  return result;
}

/**
 * The SQL of one answer at a time, and none while the data go back: so whatever has changed after its moment
 * is its own, or that of others who know of no answer.
 */
async function runSql(sqlTags: tags.SqlTag[], application: Application, begin: () => void) {
  if (sqlTags.length === 0) return runSqlTags([], application);
  const appId = application.app.id;
  const request = { appId, operation: "run-sql", resources: ["database" as const] };
  return appOperationCoordinator.run(request, () => {
    begin();
    return runSqlTags(sqlTags, application);
  });
}

function markApproved(messageId: number, commitHash?: string): void {
  db.update(messages)
    .set({ approvalState: "approved", commitHash })
    .where(eq(messages.id, messageId))
    .run();
}

type FilesOutcome = { updatedFiles: boolean } & Partial<Commit>;

/**
 * Claims the repository, so that two chats of one app never mix their commits. The install stays
 * outside the claim: it may take minutes.
 */
function applyToFiles(
  application: Application,
  {
    migrationFiles,
    installed,
    sqlCount,
    begin,
  }: { migrationFiles: string[]; installed: string[]; sqlCount: number; begin(): void },
): Promise<FilesOutcome> {
  const { response, app, requestId, messageId, chatSummary, report } = application;
  const appId = app.id;
  const resources = [
    readResourceClaim("app-path"),
    readResourceClaim("provider"),
    readResourceClaim("media"),
    "repository" as const,
  ];
  return appOperationCoordinator.run(
    { appId, operation: "apply-response", resources },
    async () => {
      // The app may have been moved while the operation waited.
      const appPath = folderOfApp(appId);
      const linked = supabaseProjectOf(app);
      const project = linked && { ...linked, appId };
      const functions = new EdgeFunctionSync({ project, appPath, report });
      const shownTexts = {
        ...(await loadReplaced({ ...application.answer, content: response }, appPath)),
        ...(await takeBackAttempt(application)),
      };
      const { result: changes, changes: entries } = await writeForTurn(
        { appId, requestId },
        "apply-response",
        listReplacedPaths(response),
        () => {
          begin();
          return changeFiles(response, { appPath, shownTexts, report, functions });
        },
      );
      await noteAppliedChanges(messageId, entries);
      await functions.finish(entries);
      const { written, renamed, deleted } = changes;
      const installedFiles = installed.length > 0 ? packageFiles : [];
      for (const file of [...migrationFiles, ...installedFiles]) {
        if (existsSync(join(appPath, file))) written.add(file);
      }
      if (written.size + renamed.length + deleted.length === 0) return { updatedFiles: false };

      // A chat project has no history, and its folder may be a repository of the user's own.
      if (app.type === "chat") return { updatedFiles: true };

      const commit = await writeInFolder(appId, "apply-response", () =>
        // At once: a host that was killed after its commit must not offer the answer again.
        commitChanges(
          { path: appPath, appId },
          { ...changes, installed, sqlCount },
          chatSummary,
          (commitHash) => markApproved(messageId, commitHash),
        ),
      );
      scheduleCloudSandboxSync({
        appId,
        changedPaths: [...written],
        // Whole folders may have gone or moved.
        fullSync: renamed.length + deleted.length > 0,
      });
      return { updatedFiles: commit !== undefined, ...commit };
    },
  );
}

/** Appends in the database, because the install may have rewritten the stored text. */
export function appendToMessage(messageId: number, outputTags: string): void {
  if (!outputTags) return;
  db.update(messages)
    .set({ content: sql`${messages.content} || ${`\n\n${outputTags}`}` })
    .where(eq(messages.id, messageId))
    .run();
}
