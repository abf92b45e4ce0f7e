import { join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { canReplace, isOfOtherUser } from "#host/base/safe-paths.ts";
import { safeRef } from "./arguments.ts";
import { listOpenElsewhere, writeLogs } from "./database-logs.ts";
import { runGit } from "./run.ts";

/**
 * Refuses a version for which git would have to replace a file that it can't. It would replace the others, which
 * leaves the app between two versions, and can even report a success. Returns all files that differ.
 */
export async function assertReplaceable(path: string, version: string): Promise<string[]> {
  const compare = ["diff-tree", "-r", "-z", "--name-only", "HEAD", safeRef(version), "--"];
  const { stdout } = await runGit(compare, path);
  const files = stdout.split("\0").filter(Boolean);
  await assertCanReplace(path, files);
  return files;
}

/** Files of other users, such as the database of a container: no version replaces them. */
export const listOfOtherUsers = (path: string, files: readonly string[]): Promise<string[]> =>
  select(files, (file) => isOfOtherUser(join(path, file)));

async function select(files: readonly string[], test: (file: string) => boolean) {
  const found: string[] = [];
  for (const file of files) {
    await pauseWhenBusy();
    if (test(file)) found.push(file);
  }
  return found;
}

export async function assertCanReplace(path: string, files: readonly string[]): Promise<void> {
  const inUse = [...(await writeLogs(path, files)), ...(await listOpenElsewhere(path, files))];
  const held = await select(files, (file) => inUse.includes(file) || !canReplace(join(path, file)));
  if (held.length > 0)
    throw preconditionError(
      `Nothing was changed, since ${nameSome(held)} can't be replaced. Another program may have it open, or it belongs to another user.`,
    );
}
