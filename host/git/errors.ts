import {
  conflictError,
  ErrorKind,
  errorMessage,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";

/** What stands in the way of a git operation; windows and machines decide by it what follows. */
export const GitErrorCode = {
  MergeInProgress: "MERGE_IN_PROGRESS",
  RebaseInProgress: "REBASE_IN_PROGRESS",
  MergeConflict: "MERGE_CONFLICT",
  NonFastForward: "NON_FAST_FORWARD",
  DivergentBranches: "DIVERGENT_BRANCHES",
  UncommittedChanges: "UNCOMMITTED_CHANGES",
  NeedsReview: "NEEDS_REVIEW",
} as const;
export type GitErrorCode = (typeof GitErrorCode)[keyof typeof GitErrorCode];

export class GitStateError extends VelkrinStudioError {
  declare readonly code: GitErrorCode;

  constructor(message: string, kind: ErrorKind, code: GitErrorCode) {
    super(message, kind);
    this.name = "GitStateError";
    this.code = code;
  }
}

/** A merge or a rebase has stopped and waits for someone to resolve it. */
export class GitConflictError extends VelkrinStudioError {
  declare readonly code: typeof GitErrorCode.MergeConflict;

  constructor(message: string) {
    super(message, ErrorKind.Conflict);
    this.name = "GitConflictError";
    this.code = GitErrorCode.MergeConflict;
  }
}

/** A hook of the project has refused; its words may be shown as they are. */
export class GitHookError extends VelkrinStudioError {
  constructor(message: string) {
    super(message, ErrorKind.Conflict);
    this.name = "GitHookError";
  }
}

/** Refuses an operation because of the state that the repository is in. */
export function preconditionGitError(message: string, code: GitErrorCode): GitStateError {
  return new GitStateError(message, ErrorKind.Precondition, code);
}

/** Refuses what needs a branch. HEAD is detached by a version preview, but also by other programs. */
export function noBranchError(action: string): VelkrinStudioError {
  return conflictError(
    `Cannot ${action} while the app is not on a branch. Return to the latest version or switch to a branch, then try again.`,
  );
}

export function mergeConflictError(message: string): GitConflictError {
  return new GitConflictError(message);
}

const failureTexts: [GitErrorCode, string[]][] = [
  [
    GitErrorCode.UncommittedChanges,
    [
      "local changes",
      "would be overwritten",
      "please commit or stash",
      "working tree has uncommitted changes",
    ],
  ],
  [
    GitErrorCode.NonFastForward,
    ["non-fast-forward", "fetch first", "tip of your current branch is behind", "but expected"],
  ],
  [GitErrorCode.DivergentBranches, ["divergent branches"]],
];

/** Recognises one of the allowed situations in git's words; else gives the error back as it is. */
export function classifyGitError(error: unknown, allowed: readonly GitErrorCode[]): Error {
  if (gitErrorCodeOf(error) === undefined) {
    const message = errorMessage(error);
    const text = message.toLowerCase();
    const found = failureTexts.find(
      ([code, texts]) => allowed.includes(code) && texts.some((part) => text.includes(part)),
    );
    if (found) return new GitStateError(message, ErrorKind.Conflict, found[0]);
  }
  return error instanceof Error ? error : new Error(String(error));
}

export function gitErrorCodeOf(error: unknown): string | undefined {
  const code = error instanceof Error && "code" in error ? error.code : undefined;
  return typeof code === "string" ? code : undefined;
}
