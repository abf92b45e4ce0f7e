import { readSettings } from "#host/core/settings/index.ts";
import { runGit } from "./run.ts";

export const ownAuthor = "Velkrin Studio";

/** Stands in until the user's own address is known; nobody receives mail there. */
const fallbackEmail = "studio@morvint.invalid";

export async function getCommitAuthor(): Promise<{ name: string; email: string }> {
  return {
    name: ownAuthor,
    email:
      readSettings().githubUser?.email || process.env.MORVINT_COMMIT_EMAIL?.trim() || fallbackEmail,
  };
}

/**
 * The variables for a program of the user's that may commit. Without a name or an address, git refuses to; what he
 * has set counts. Many accounts on Linux have no full name, which git would take.
 */
export async function commitAuthorVariables(folder: string): Promise<Record<string, string>> {
  const { name, email } = await getCommitAuthor();
  const own = await runGit(["config", "user.name"], folder).catch(() => undefined);
  return {
    EMAIL: email,
    ...(own?.exitCode === 1 && { GIT_AUTHOR_NAME: name, GIT_COMMITTER_NAME: name }),
  };
}

/** To be put around the arguments of every command that can create a commit. */
export async function commitAuthorArgs(args: readonly string[]): Promise<string[]> {
  const { name, email } = await getCommitAuthor();
  return ["-c", `user.name=${name}`, "-c", `user.email=${email}`, ...args];
}
