import { errorMessage } from "#bridge/shared/errors.ts";
import { assertNoConflicts } from "#host/git/conflict-markers.ts";
import { selectIgnored } from "#host/git/keep-ignored.ts";
import { gitConcludeMerge } from "#host/git/merges.ts";
import { gitUnstagePaths } from "#host/git/revert-commit.ts";
import { gitStagePaths, gitUntrackPaths } from "#host/git/stage-paths.ts";
import { listUncommittedPaths } from "#host/git/uncommitted.ts";
import { gitCommit, gitHasStagedChanges, gitStageAll } from "#host/git/working-tree.ts";
import { workspaceFile } from "#host/runner/pnpm/build-policy.ts";
import type { FileChanges } from "./change-files.ts";
import { nameChatsOf } from "./other-chats.ts";
import { logger } from "./report.ts";

export interface AppliedChanges extends FileChanges {
  installed: string[];
  sqlCount: number;
}

export interface Commit {
  commitHash: string;
  /** Changed by others than the answer, and amended into its commit. */
  extraFiles?: string[];
  extraFilesError?: string;
}

/**
 * Makes the answer one version of the app, and tells of it as soon as it is there. Returns undefined
 * when it changed nothing after all.
 */
export async function commitChanges(
  app: { path: string; appId: number },
  changes: AppliedChanges,
  chatSummary: string | undefined,
  onCommitted: (commitHash: string) => void,
): Promise<Commit | undefined> {
  const { path } = app;
  const { written, renamed, deleted } = changes;
  const resolved = await assertNoConflicts(path);
  // A merge is no part of the answer, unless that has resolved it: an undo has to leave it.
  const ofOthers = resolved.filter((file) => !written.has(file) && !deleted.includes(file));
  if (ofOthers.length > 0) await gitStagePaths({ path, filepaths: ofOthers });
  await gitConcludeMerge({ path });
  // What others have staged is no part of the answer, and is committed with their other changes.
  const uncommitted = await listUncommittedPaths({ path });
  // What the user has ceased to track, and ignores, may be secret: each version would hold it again.
  const ceased = await selectIgnored(path, uncommitted);
  await gitUnstagePaths({ path, files: uncommitted.filter((file) => !ceased.has(file)) });
  // Only from the index: where case is ignored, the old name of a moved file may still find it.
  await gitUntrackPaths({ path, filepaths: [...deleted, ...renamed.map(({ from }) => from)] });
  await gitStagePaths({
    path,
    filepaths: [...written, ...renamed.map(({ to }) => to), workspaceFile],
  });
  if (!(await gitHasStagedChanges({ path }))) {
    logger.log(
      "No actual git changes detected after staging (files may have been rewritten with identical content), skipping commit",
    );
    return undefined;
  }

  const actions = describeActions(changes);
  const message =
    [chatSummary?.trim(), actions].filter(Boolean).join(" - ") || "updated project files";
  const commitHash = await gitCommit({ path, message });
  onCommitted(commitHash);
  logger.log(`Successfully committed changes: ${actions}`);
  return { commitHash, ...(await amendOtherChanges(app, message, onCommitted)) };
}

function describeActions({
  written,
  renamed,
  deleted,
  installed,
  sqlCount,
}: AppliedChanges): string {
  return [
    written.size > 0 && `wrote ${written.size} file(s)`,
    renamed.length > 0 && `renamed ${renamed.length} file(s)`,
    deleted.length > 0 && `deleted ${deleted.length} file(s)`,
    installed.length > 0 && `installed or updated ${installed.join(", ")} package(s)`,
    sqlCount > 0 && `executed ${sqlCount} SQL queries`,
  ]
    .filter(Boolean)
    .join(", ");
}

async function amendOtherChanges(
  app: { path: string; appId: number },
  message: string,
  onCommitted: (commitHash: string) => void,
): Promise<Partial<Commit>> {
  const { path } = app;
  const files = await listUncommittedPaths({ path });
  if (files.length === 0) return {};
  const { names: extraFiles, isAllOurs } = await nameChatsOf(app, files);
  const origin = isAllOurs ? "changed by earlier answers" : "edited outside of Morvint Studio";
  try {
    await gitStageAll({ path });
    const amended = `${message} + extra files ${origin}`;
    const commitHash = await gitCommit({ path, message: amended, amend: true });
    onCommitted(commitHash);
    logger.log(`Amend commit with other changes: ${extraFiles.join(", ")}`);
    return { commitHash, extraFiles };
  } catch (error) {
    logger.error(`Failed to commit other changes: ${extraFiles.join(", ")}`);
    return { extraFiles, extraFilesError: errorMessage(error) };
  }
}
