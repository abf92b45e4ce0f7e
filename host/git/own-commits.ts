import { basename } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { queueErrorToast } from "#host/core/settings/error-toasts.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { runGitChecked } from "./run.ts";

export const unsigned = ["-c", "commit.gpgSign=false"];

/** Whether git could not sign a commit, as when the user's key is not at hand. */
export const couldNotSign = (error: unknown): boolean =>
  errorMessage(error).includes("failed to write commit object");

const toldOf = new Set<string>();

/** Tells a user who signs his commits, once for each project. */
export function tellUnsigned(path: string): void {
  if (toldOf.has(path)) return;
  toldOf.add(path);
  const message = `Git could not sign a version of ${basename(path)}, as if your key were locked. It was saved without a signature.`;
  queueErrorToast({ message });
}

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
  await runGitChecked(args, path, failure).catch(async (error: unknown) => {
    if (!couldNotSign(error)) throw error;
    await runGitChecked([...unsigned, ...args], path, failure);
    tellUnsigned(path);
  });
}
