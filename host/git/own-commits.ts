import { errorMessage } from "#bridge/shared/errors.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { runGitChecked } from "./run.ts";

export const unsigned = ["-c", "commit.gpgSign=false"];

/** Whether git could not sign a commit, as when the user's key is not at hand. */
export const couldNotSign = (error: unknown): boolean =>
  errorMessage(error).includes("failed to write commit object");

/**
 * Runs a command that makes a commit of the application's own. No rule of the project may prevent it,
 * and where the user signs, it is signed only if that works.
 */
export async function makeOwnCommit(
  path: string,
  command: readonly string[],
  failure: string,
): Promise<void> {
  const args = await commitAuthorArgs(command);
  await runGitChecked(args, path, failure).catch((error: unknown) => {
    if (!couldNotSign(error)) throw error;
    return runGitChecked([...unsigned, ...args], path, failure);
  });
}
