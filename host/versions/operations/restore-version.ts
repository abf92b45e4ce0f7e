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
  gitIsClean,
  gitResolveRef,
  gitRevertToCommit,
  gitService,
  viewingVersionError,
} from "#host/git/index.ts";
import { AppDatabase } from "./app-database.ts";
import { redeploySupabaseFunctions, syncCloudSandboxAfterVersionOperation } from "./deployments.ts";
import type { ReportProgress, RepositoryDone, RepositoryPhase } from "./records.ts";
import { keepStrayCommits } from "./stray-commits.ts";

const partialWorkMessage =
  "Saved partial changes (from an interrupted generation) before restoring to an earlier version";

interface Restore {
  app: AppRecord;
  version: string;
  /** The branch to restore on while HEAD is detached. */
  targetBranch: string | null;
  /** Commits uncommitted work first, instead of refusing because of it. */
  preserveDirtyTree?: boolean;
  report: ReportProgress;
}

export async function resolveRestoreBranch(path: string, targetBranch: string | null) {
  const current = await gitCurrentBranch({ path });
  const branch = current ?? targetBranch;
  if (branch === null) throw viewingVersionError("restore");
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
  const completion = await writeInFolder(app.id, "restore-version", (path) =>
    restoreFiles(path, restore, database),
  );

  const data = await database?.restore(completion.targetHead, completion.preRestoreHead);
  const warnings = [strayWarning, ...(data?.warnings ?? []), await redeploySupabaseFunctions(app)];
  await syncCloudSandboxAfterVersionOperation(app.id);
  report(completion);
  return {
    completion,
    warning: warnings.filter(Boolean).join("\n"),
    successMessage: data?.isRestored
      ? "Successfully restored to version (including database)"
      : "Restored version",
  };
}

async function restoreFiles(
  path: string,
  { version, targetBranch, preserveDirtyTree, report }: Restore,
  database: AppDatabase | null,
): Promise<RepositoryDone> {
  assertNoMergeOrRebase({ path }, "restore");
  const { branch, isDetached, head } = await resolveRestoreBranch(path, targetBranch);
  const targetHead = await gitResolveRef({ path, ref: `${version}^{commit}` });

  const start = { preRestoreHead: head, preRestoreBranch: branch, targetHead };
  let progress: RepositoryPhase = { ...start, nextStep: "preparing" };
  const advance = (step: Partial<RepositoryPhase>) => report((progress = { ...progress, ...step }));
  const commitFilesOf = async (targetHash: string, message: string) => {
    if (!(await gitRevertToCommit({ path, targetHash, onProgress: advance }))) return;
    advance({ nextStep: "commit" });
    await gitCommit({ path, message });
  };

  let partialWork: string | null = null;
  if (preserveDirtyTree && !(await gitIsClean({ path }))) {
    advance({ nextStep: "preserve-dirty-tree" });
    // Once committed, attachments and plans would go with the later versions.
    await ensureAppDataDirsGitignored(path);
    partialWork = await gitService.stageAllAndCommitIfChanged({
      path,
      message: partialWorkMessage,
    });
  }
  // Before the checkout, so that a refusal leaves a preview as it is.
  await assertRevertible({ path });

  advance({ nextStep: "checkout-branch" });
  await gitCheckout({ path, ref: branch });
  if (partialWork && isDetached) await commitFilesOf(partialWork, partialWorkMessage);
  await database?.markCurrentVersion();
  await commitFilesOf(targetHead, revertMessagePrefix + targetHead);

  const completedHead = await gitResolveRef({ path });
  return {
    ...start,
    completedHead,
    repositoryOutcome: "target-applied",
    nextStep: "chat-mutation",
  };
}
