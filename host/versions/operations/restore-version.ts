import { setTimeout as wait } from "node:timers/promises";
import type { LostData } from "#bridge/shared/data-return.ts";
import { revertMessagePrefix } from "#bridge/shared/git-ref.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { keepStore } from "#host/apps/files/server-store.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { noBranchError } from "#host/git/errors.ts";
import { gitService } from "#host/git/git-service.ts";
import { assertNoMergeOrRebase } from "#host/git/merges.ts";
import { gitLeaveVersion, gitRestoreVersion } from "#host/git/older-version.ts";
import { gitCurrentBranch, gitResolveRef } from "#host/git/refs.ts";
import { listOfOtherUsers } from "#host/git/replaceable.ts";
import { gitCompare } from "#host/git/revert-commit.ts";
import { listUncommittedPaths } from "#host/git/uncommitted.ts";
import { AppDatabase } from "./app-database.ts";
import {
  assertKnownLoss,
  describeLeftByCommands,
  describeLeftByMigrations,
  describeStayingData,
  planRestore,
  type RestoredMoment,
} from "./data-return.ts";
import {
  describeOtherDatabase,
  redeploySupabaseFunctions,
  syncCloudSandboxAfterVersionOperation,
} from "./deployments.ts";
import { describeOutsideChanges } from "./outside-changes.ts";
import { describeOfOtherUsers, describeStaying } from "./records.ts";
import { keepStrayCommits } from "./stray-commits.ts";

/** Development servers miss the second of two changes that a file has within 50 ms. */
const watchMs = 200;

interface Restore {
  app: AppRecord;
  version: string;
  /** Whose data it gets; null to leave the database as it is. */
  dataOf: RestoredMoment | null;
  toldLoss: LostData | null | undefined;
  /** For the history, when what is restored is none of its versions. */
  message?: string | undefined;
  /** The branch to restore on while HEAD is detached. */
  targetBranch: string | null;
  /** Turns were cancelled, and may have left something half done. */
  wereRunning: boolean;
}

export async function resolveRestoreBranch(path: string, targetBranch: string | null) {
  const current = await gitCurrentBranch({ path });
  const branch = current ?? targetBranch;
  if (branch === null) throw noBranchError("restore");
  const isDetached = current === null;
  const head = await gitResolveRef({ path, ref: isDetached ? `refs/heads/${branch}` : "HEAD" });
  return { branch, isDetached, head };
}

/**
 * Commits the files of an earlier version on top of the branch, and lets the database and the
 * deployed functions follow. What fails after the commit is a warning.
 */
export async function restoreVersion(restore: Restore) {
  const { app, dataOf } = restore;
  const database = AppDatabase.of(app);
  // The present moment may belong to the same version, and would replace the one that is wanted.
  const { head } = await writeInFolder(app.id, "restore-version", (path) =>
    resolveRestoreBranch(path, restore.targetBranch),
  );
  const plan = dataOf && planRestore(app, dataOf, head);
  // Without a connection to a database that goes back, all stays as it is.
  const now = await database?.readMoment().catch((error: unknown) => {
    if (plan?.moment) throw error;
  });
  if (plan) await assertKnownLoss(app, plan, restore.toldLoss);
  const { warnings, takenBack, ...result } = await writeInFolder(
    app.id,
    "restore-version",
    (path) => restoreFiles(path, restore, () => now && database?.markCurrentVersion(now)),
  );

  const data = await database?.restore(plan?.moment?.time, result.preRestoreHead);
  if (plan) warnings.push(...describeStayingData(plan));
  if (plan && dataOf && !data?.isRestored)
    warnings.push(
      await describeLeftByCommands(app, dataOf.undone),
      await describeLeftByMigrations(app, plan, takenBack),
    );
  warnings.push(
    ...(data?.warnings ?? []),
    await redeploySupabaseFunctions(app),
    await describeOtherDatabase(app),
  );
  await syncCloudSandboxAfterVersionOperation(app.id);
  return {
    ...result,
    warning: warnings.filter(Boolean).join("\n"),
    successMessage: data?.isRestored
      ? "Successfully restored to version (including database)"
      : "Restored version",
  };
}

async function restoreFiles(
  path: string,
  { app, version, message, targetBranch, wereRunning }: Restore,
  markCurrentVersion: () => unknown,
) {
  assertNoMergeOrRebase({ path }, "restore");
  const { branch, isDetached, head } = await resolveRestoreBranch(path, targetBranch);
  const targetHead = await gitResolveRef({ path, ref: `${version}^{commit}` });
  const warnings = [await keepStrayCommits(path)];
  const describeStore = await keepStore(path, isDetached ? head : undefined);

  // Uncommitted work becomes a version of its own, to which the user can go back.
  const what = wereRunning
    ? "partial changes (from an interrupted generation)"
    : "uncommitted changes";
  const savedMessage = `Saved ${what} before restoring to an earlier version`;
  let savedWork: string | null = null;
  if ((await listUncommittedPaths({ path })).length > 0)
    savedWork = await gitService.stageAllAndCommitIfChanged({ path, message: savedMessage });
  if (isDetached) {
    const { warning } = await replaceFiles(path, ({ keepFiles }) =>
      gitLeaveVersion({ path, ref: branch, keepFiles }),
    );
    warnings.push(warning ?? null);
    const work = { path, message: savedMessage, savedMessage };
    if (savedWork) await gitRestoreVersion({ ...work, version: savedWork });
    await wait(watchMs);
  }
  await markCurrentVersion();

  const revertCommit = await gitRestoreVersion({
    path,
    version: targetHead,
    message: message ?? revertMessagePrefix + targetHead,
    savedMessage,
  });
  const completedHead = await gitResolveRef({ path });
  const others = await gitCompare({ path, from: completedHead, to: targetHead });
  const ofOtherUsers = await listOfOtherUsers(path, [...others.keys()]);
  const ignored = [...others].flatMap(([file, { before }]) =>
    before || ofOtherUsers.includes(file) ? [] : file,
  );
  warnings.push(
    describeStaying("git ignores them by now", ignored),
    describeOfOtherUsers(ofOtherUsers),
  );
  const former = (!isDetached && savedWork) || head;
  warnings.push(await describeStore());
  const changes = await gitCompare({ path, from: former, to: completedHead });
  const takenBack = [...changes].flatMap(([file, { before }]) => (before ? file : []));
  warnings.push(await describeOutsideChanges({ appId: app.id, path, target: targetHead, changes }));
  const nameFiles = (commit: string) => gitResolveRef({ path, ref: `${commit}^{tree}` });
  const code = { leaves: await nameFiles(former), brings: await nameFiles(completedHead) };
  return {
    preRestoreHead: head,
    targetHead,
    completedHead,
    revertCommit,
    code,
    warnings,
    takenBack,
  };
}
