/** The git layer: every run of git in the host goes through it. */
export { safeRef } from "./arguments.ts";
export { gitFindOnOtherBranches, gitReadBlobs } from "./blobs.ts";
export { gitListIgnoredFiles, gitListUnchanged, gitReadLaterChanges } from "./contents.ts";
export {
  gitCreateBranch,
  gitDeleteBranch,
  gitListLocalBranches,
  gitListRemoteBranches,
  gitRenameBranch,
} from "./branches.ts";
export { getCommitAuthor } from "./commit-author.ts";
export { assertNoConflictMarkers, gitConflictMarkers } from "./conflict-markers.ts";
export {
  GitConflictError,
  GitErrorCode,
  gitErrorCodeOf,
  isMissingRemoteRefError,
  noBranchError,
  preconditionGitError,
} from "./errors.ts";
export { gitService } from "./git-service.ts";
export {
  gitChangedFilesOfCommit,
  gitFileAtCommit,
  gitListProjectFiles,
  gitLog,
} from "./history.ts";
export { readGitLog, showGitCommit } from "./inspection/commits.ts";
export { type ChangedFile, readGitDiff } from "./inspection/diff.ts";
export { restoreGitFile, showGitFile, showHistoricalText } from "./inspection/historical-files.ts";
export { readGitStatus } from "./inspection/status.ts";
export { gitFindNewSecrets, gitKeepPrivate } from "./local-excludes.ts";
export {
  assertNoMergeOrRebase,
  gitConcludeMerge,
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
export { gitLeaveVersion, gitRestoreVersion, gitShowVersion } from "./older-version.ts";
export { gitPutBack, type KeepFiles } from "./put-back.ts";
export {
  gitCheckout,
  gitCommitExists,
  gitCurrentBranch,
  gitKeepCommit,
  gitKeepStrayCommits,
  gitParentCommit,
  gitResolveRef,
} from "./refs.ts";
export {
  gitClone,
  gitFetch,
  gitFetchBranch,
  gitListReplaced,
  gitMergeFetched,
  gitPush,
  gitSetOriginRemote,
} from "./remotes.ts";
export { ensureRepoConfig, gitAddSafeDirectory } from "./repo-config.ts";
export { runGit, runGitChecked } from "./run.ts";
export { gitStageOnly, gitStagePaths, gitUntrackPaths } from "./stage-paths.ts";
export { gitCommitUpon, gitCompare, gitRevertCommit, gitUnstagePaths } from "./revert-commit.ts";
export {
  findRenamedFrom,
  listUncommittedFiles,
  listUncommittedPaths,
  readFileState,
} from "./uncommitted.ts";
export {
  gitCommit,
  gitHasStagedChanges,
  gitIsClean,
  gitIsPathClean,
  gitReadIndexEntries,
  gitRemoveFile,
  gitRestoreIndexEntries,
  gitStageAll,
  gitStageFile,
  gitUnstageFile,
  requireCleanWorktree,
} from "./working-tree.ts";
