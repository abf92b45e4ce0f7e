import { GitHookError } from "#host/git/errors.ts";

const maxLength = 500;

/** What must not reach a window: remotes, folders, tokens and credential headers. */
const sensitiveParts = [
  /(?:https?|ssh|git):\/\/\S/i,
  /git@[\w.-]+:\S/i,
  /(?:^|[\s("'`])\/[^\s/]+\/[^\s/]/,
  /[a-z]:[\\/][^\\/]+[\\/][^\\/]/i,
  /(?:gh[pousr]|github_pat)_\w/i,
  /(?:authorization|private-token|access-token)\s*[:=]/i,
];

/**
 * Git names the remote or the folder in nearly every failure, so the usual ones get our words. "$1" is
 * what the first group of the pattern found.
 */
const knownFailures: [pattern: RegExp, text: string][] = [
  [/Changes in .* are kept in the folder .*/, "The operation failed halfway. $&"],
  [
    /fatal: (.+?): smudge filter \S+ failed/,
    "Nothing was changed, since git could not get the content of $1. It may be stored on a server for large files that can't be reached.",
  ],
  [
    /unexpected capabilities\^\{\}|repository's hash algorithm|mismatched algorithms/,
    "The versions of this app have SHA-256 names, which GitHub does not support.",
  ],
  [
    /Authentication failed|could not read Username|returned error: 401/,
    "GitHub no longer accepts your sign-in. Disconnect GitHub in the settings and connect it again.",
  ],
  [
    /repository '.*' not found|returned error: 403/,
    "The repository was not found on GitHub, or your account has no access to it.",
  ],
  [/Operation too slow|timed out/, "GitHub did not respond in time. Please try again."],
  [
    /RPC failed|hung up unexpectedly|early EOF/,
    "The connection to GitHub was cut off. Please try again.",
  ],
  [/unable to access/, "GitHub could not be reached. Check your connection and try again."],
  [
    /non-fast-forward|fetch first|stale info|is at \w+ but expected/,
    "GitHub rejected the push, because the branch there has commits that this app does not have.",
  ],
  [
    /Push cannot contain secrets.*? path: (.+?):\d+ /,
    "GitHub rejected the push, because a version contains a password or a key in $1.",
  ],
  [
    /File (.+?) is \S+ MB; this exceeds GitHub's file size limit/,
    "GitHub rejected the push, because a version contains $1, which is larger than 100 MB.",
  ],
  [
    /email privacy restrictions/,
    "GitHub rejected the push, because the versions name your private email address. Allow that in the email settings of your GitHub account.",
  ],
  [/remote rejected/, "GitHub rejected the push. The branch may be protected."],
  [/src refspec .* does not match/, "There is nothing to push yet: the branch has no commits."],
  [
    /unrelated histories/,
    "This app and the branch on GitHub have no history in common. Connect to another branch, or import the repository as a new app.",
  ],
  [
    /would be overwritten by/,
    "Your uncommitted changes would be overwritten. Commit or discard them and try again.",
  ],
  [
    /checked out at |used by worktree at /,
    "The branch is checked out in another working tree of this project.",
  ],
  [/could not apply/, "The rebase stopped at a conflict."],
  [
    /only exists on the remote/,
    "This branch only exists on the remote. To delete it, please delete the branch on GitHub directly.",
  ],
];

/** The text that a window may show for a failure. */
export function sanitizeGitHubOpError(error: unknown, fallback: string): string {
  if (error instanceof GitHookError) return error.message;
  const text = error instanceof Error ? error.message.replace(/\p{Cc}/gu, " ").trim() : "";
  const [pattern, words] = knownFailures.find(([one]) => one.test(text)) ?? [];
  const known = pattern && words && pattern.exec(text)?.[0].replace(pattern, words);
  const isSafe = text.length <= maxLength && !sensitiveParts.some((part) => part.test(text));
  // Git's own words are for those who know git.
  if (known && (!isSafe || /\b(?:fatal|error): /.test(text))) return known;
  return text && isSafe ? text : fallback;
}
