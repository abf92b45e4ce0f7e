import { readSettings } from "#host/core/settings/index.ts";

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

/** To be put around the arguments of every command that can create a commit. */
export async function commitAuthorArgs(args: readonly string[]): Promise<string[]> {
  const { name, email } = await getCommitAuthor();
  return ["-c", `user.name=${name}`, "-c", `user.email=${email}`, ...args];
}
