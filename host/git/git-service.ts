import { createLogger } from "#host/base/logging.ts";
import { gitConflictMarkers } from "./conflict-markers.ts";
import { ensureRepoConfig } from "./repo-config.ts";
import {
  gitCommit,
  gitHasStagedChanges,
  gitInit,
  gitRemoveFile,
  gitStageAll,
  gitStageFile,
} from "./working-tree.ts";

const log = createLogger("git_service");

interface FileRemoval {
  commitHash: string | null;
  /** An untracked file is still on disk; after a failed commit the deletion stays staged. */
  uncommittedReason: "untracked" | "commit-failed" | null;
}

/** The steps by which other subsystems record what they change in an app. */
class GitService {
  /**
   * Makes a folder a repository with all its files in a first commit; returns its hash. Files that were not
   * made here have their line endings for a reason, and each version brings them back as they were.
   */
  async initRepoWithInitialCommit({
    path,
    message = "Init Morvint Studio app",
    ref = "main",
    isMadeHere = true,
  }: {
    path: string;
    message?: string;
    ref?: string;
    isMadeHere?: boolean;
  }): Promise<string> {
    await gitInit({ path, branch: ref });
    if (!isMadeHere) await gitStageAll({ path });
    // An empty folder has no files whose line endings could change, and a commit needs one.
    const isNew = isMadeHere || !(await gitHasStagedChanges({ path }));
    if (isNew) await ensureRepoConfig({ path, isNew });
    return this.stageAllAndCommit({ path, message });
  }

  /** Fails when there is nothing to commit. */
  async stageAllAndCommit({ path, message }: { path: string; message: string }): Promise<string> {
    await gitStageAll({ path });
    return gitCommit({ path, message });
  }

  async stageAllAndCommitIfChanged({
    path,
    message,
  }: {
    path: string;
    message: string;
  }): Promise<string | null> {
    await gitStageAll({ path });
    return (await gitHasStagedChanges({ path })) ? gitCommit({ path, message }) : null;
  }

  /** Staging a file in conflict marks it as resolved, so one with markers left stays unstaged. */
  async stageFile(file: { path: string; filepath: string }): Promise<void> {
    if ((await gitConflictMarkers(file)) === "left") return;
    await gitStageFile(file);
  }

  /** Deletes a tracked file and commits that alone. Never fails. */
  async removeFileAndCommit({
    path,
    filepath,
    message,
  }: {
    path: string;
    filepath: string;
    message: string;
  }): Promise<FileRemoval> {
    try {
      await gitRemoveFile({ path, filepath });
    } catch (error) {
      log.warn(`Couldn't git-remove '${filepath}' (likely untracked):`, error);
      return { commitHash: null, uncommittedReason: "untracked" };
    }
    try {
      const commitHash = await gitCommit({ path, message, paths: [filepath] });
      return { commitHash, uncommittedReason: null };
    } catch (error) {
      log.warn(`Staged deletion of '${filepath}' but couldn't commit it:`, error);
      return { commitHash: null, uncommittedReason: "commit-failed" };
    }
  }
}

/** The host's one instance. */
export const gitService = new GitService();
