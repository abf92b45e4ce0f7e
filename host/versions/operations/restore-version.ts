import { revertMessagePrefix } from "#bridge/shared/git-ref.ts";
import { ensureAppDataDirsGitignored } from "#host/apps/files/gitignore.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import {
  assertNoMergeOrRebase,
  assertRevertible,
  gitCheckout,
  gitCommit,
  gitCurrentBranch,
  gitResolveRef,
  gitRevertToCommit,
  gitService,
  listUncommittedPaths,
  noBranchError,
} from "#host/git/index.ts";
import { AppDatabase } from "./app-database.ts";
import { redeploySupabaseFunctions, syncCloudSandboxAfterVersionOperation } from "./deployments.ts";
import type { ReportProgress, RepositoryDone, RepositoryPhase } from "./records.ts";
import { keepStrayCommits } from "./stray-commits.ts";

const savedWorkMessage = (what: string) => `Saved ${what} before restoring to an earlier version`;

interface Restore {
  app: AppRecord;
  version: string;
  /** The version that the history names, if it is another one. */
  name?: string;
  /** The branch to restore on while HEAD is detached. */
  targetBranch: string | null;
  /** Turns were cancelled, and may have left something half done. */
  wereRunning: boolean;
  report: ReportProgress;
}

export async function resolveRestoreBranch(path: string, targetBranch: string | null) {
  const current = await gitCurrentBranch({ path });
  const branch = current ?? targetBranch;
  if (branch === null) throw noBranchError("restore");
  return { branch, isDetached: current === null, head: await gitResolveRef({ path, ref: branch }) };
}

/**
 * Commits the files of an earlier version on top of the branch, and lets the database and the
 * deployed functions follow. What fails after the commit is a warning.
 */
export async function restoreVersion(restore: Restore) {
  const { app, report } = restore;
  const database = AppDatabase.of(app);
  const strayWarning = await keepStrayCommits(resolveAppDirectory(app));
  // As a whole, with a call to the database in the middle: a file that is saved between two steps
  // would be lost, or end up in the restored version.
  const { completion, revertCommit } = await writeInFolder(app.id, "restore-version", (path) =>
    restoreFiles(path, restore, database),
  );

  const { targetHead, preRestoreHead } = completion;
  const data = await database?.restore(database.timeOf(targetHead), preRestoreHead);
  const warnings = [strayWarning, ...(data?.warnings ?? []), await redeploySupabaseFunctions(app)];
  await syncCloudSandboxAfterVersionOperation(app.id);
  report(completion);
  return {
    completion,
    /** Null when the files were those of the version already. */
    revertCommit,
    warning: warnings.filter(Boolean).join("\n"),
    successMessage: data?.isRestored
      ? "Successfully restored to version (including database)"
      : "Restored version",
  };
}

async function restoreFiles(
  path: string,
  { version, name, targetBranch, wereRunning, report }: Restore,
  database: AppDatabase | null,
): Promise<{ completion: RepositoryDone; revertCommit: string | null }> {
  assertNoMergeOrRebase({ path }, "restore");
  const { branch, isDetached, head } = await resolveRestoreBranch(path, targetBranch);
  const targetHead = await gitResolveRef({ path, ref: `${version}^{commit}` });

  const start = { preRestoreHead: head, preRestoreBranch: branch, targetHead };
  let progress: RepositoryPhase = { ...start, nextStep: "preparing" };
  const advance = (step: Partial<RepositoryPhase>) => report((progress = { ...progress, ...step }));
  const commitFilesOf = async (targetHash: string, message: string) => {
    if (!(await gitRevertToCommit({ path, targetHash, onProgress: advance }))) return null;
    advance({ nextStep: "commit" });
    return gitCommit({ path, message });
  };

  // Uncommitted work becomes a version of its own, to which the user can go back.
  let savedWork: string | null = null;
  const message = savedWorkMessage(
    wereRunning ? "partial changes (from an interrupted generation)" : "uncommitted changes",
  );
  if ((await listUncommittedPaths({ path })).length > 0) {
    advance({ nextStep: "preserve-dirty-tree" });
    // Once committed, attachments and plans would go with the later versions.
    await ensureAppDataDirsGitignored(path);
    savedWork = await gitService.stageAllAndCommitIfChanged({ path, message });
  }
  // Before the checkout, so that a refusal leaves a preview as it is.
  await assertRevertible({ path });

  advance({ nextStep: "checkout-branch" });
  await gitCheckout({ path, ref: branch });
  if (savedWork && isDetached) await commitFilesOf(savedWork, message);
  await database?.markCurrentVersion();
  const revertCommit = await commitFilesOf(targetHead, revertMessagePrefix + (name ?? targetHead));

  const completedHead = await gitResolveRef({ path });
  const end = { repositoryOutcome: "target-applied", nextStep: "chat-mutation" } as const;
  return { completion: { ...start, completedHead, ...end }, revertCommit };
}
