/** The git layer: every run of git in the host goes through it. */
export { safeRef, toGitPath } from "./arguments.ts";
export { gitReadBlobs } from "./blobs.ts";
export {
  gitCreateBranch,
  gitDeleteBranch,
  gitListLocalBranches,
  gitListRemoteBranches,
  gitRenameBranch,
} from "./branches.ts";
export { commitAuthorArgs, getCommitAuthor } from "./commit-author.ts";
export { gitConflictMarkers } from "./conflict-markers.ts";
export { gitAuthEnv } from "./credentials.ts";
export {
  classifyGitError,
  GitConflictError,
  GitErrorCode,
  gitErrorCodeOf,
  GitStateError,
  isMissingRemoteRefError,
  mergeConflictError,
  preconditionGitError,
  viewingVersionError,
} from "./errors.ts";
export { type FileRemoval, GitService, gitService } from "./git-service.ts";
export {
  type ChangedFile,
  gitChangedFilesOfCommit,
  gitFileAtCommit,
  gitListProjectFiles,
  gitLog,
  type GitLogEntry,
} from "./history.ts";
export { readGitLog, showGitCommit } from "./inspection/commits.ts";
export { readGitDiff } from "./inspection/diff.ts";
export { restoreGitFile, showGitFile } from "./inspection/historical-files.ts";
export { readGitStatus } from "./inspection/status.ts";
export {
  assertNoMergeOrRebase,
  gitConflictedFiles,
  gitMerge,
  gitMergeAbort,
  gitRebaseAbort,
  gitRebaseContinue,
  gitRebaseOntoRemote,
  isMergeInProgress,
  isMergeOrRebaseInProgress,
  isRebaseInProgress,
  requireCurrentBranch,
} from "./merges.ts";
export {
  gitCheckout,
  gitCommitExists,
  gitCurrentBranch,
  gitIsAncestor,
  gitParentCommit,
  gitResolveRef,
  gitUnreferencedHead,
} from "./refs.ts";
export { gitClone, gitFetch, gitPull, gitPush, gitSetOriginRemote } from "./remotes.ts";
export { ensureRepoConfig, gitAddSafeDirectory } from "./repo-config.ts";
export {
  type GitCommandResult,
  GitExecutionError,
  type GitRunOptions,
  runGit,
  runGitChecked,
  runGitReadOnly,
} from "./run.ts";
export { gitStagePaths, gitUntrackPaths } from "./stage-paths.ts";
export { isUserVisiblePath, unquoteGitPath } from "./status-lines.ts";
export { findRenamedFrom, listUncommittedFiles, listUncommittedPaths } from "./uncommitted.ts";
export {
  assertRevertible,
  gitCommit,
  gitDiscardAll,
  gitHasStagedChanges,
  type GitIndexEntry,
  gitInit,
  gitIsClean,
  gitIsIgnored,
  gitIsPathClean,
  gitReadIndexEntries,
  gitRemoveFile,
  gitRestoreIndexEntries,
  gitRevertToCommit,
  gitStageAll,
  gitStageFile,
  gitUndoInterruptedRevert,
  gitUnstageFile,
  requireCleanWorktree,
  type RevertProgress,
} from "./working-tree.ts";
