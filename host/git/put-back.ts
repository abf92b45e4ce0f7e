import { existsSync } from "node:fs";
import { join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { listRespelled } from "#host/base/spelling.ts";
import { withoutFormerLogs } from "./database-logs.ts";
import { removeEmptyFolders } from "./empty-folders.ts";
import { isIgnoreFile } from "./ignored-files.ts";
import { keepingIgnored } from "./keep-ignored.ts";
import { assertRoomFor } from "./disk-room.ts";
import { announceLateTexts } from "./late-texts.ts";
import { unstagePaths } from "./staged.ts";
import { gitCommitExists, moveSubmodule } from "./refs.ts";
import { assertCanReplace } from "./replaceable.ts";
import { gitFailure, readGit, runGit } from "./run.ts";
import { gitListSubmodules, listMovedSubmodules } from "./submodules.ts";

/**
 * Copies files and folders out of the project, to where the user can find them; or moves them, so that
 * nothing is lost that another program saves in the same moment.
 */
export type KeepFiles = (files: string[], options?: { move: boolean }) => Promise<unknown>;

const failure = "Failed to discard the changes";

/**
 * Takes files back to the last commit. What lies there is moved away, so what is kept is exactly that.
 * Then git writes the committed files, and leaves alone what somebody has written there meanwhile.
 * Returns what only discarded rules ignored. It goes on being ignored: it may be secret.
 */
export async function gitPutBack({
  path,
  files: listed,
  keepFiles,
}: {
  path: string;
  files: readonly string[];
  keepFiles: KeepFiles;
}): Promise<string[]> {
  if (!(await gitCommitExists({ path, commitHash: "HEAD" })))
    throw preconditionError("The app has no version to go back to yet.");
  // What is moved away keeps its room, and git would write empty files.
  await assertRoomFor(path, "HEAD");
  // Git lists a repository that is not in the index with a slash at its end.
  const files = listed.map((file) => file.replace(/\/$/, ""));
  await assertCanReplace(path, files);
  const putBack = async () => {
    // What is staged would hide that a submodule has moved.
    const repositories = new Set(files.filter((file) => existsSync(join(path, file, ".git"))));
    await unstagePaths(path, [...repositories]);
    for (const [folder, commit] of await listMovedSubmodules(path))
      if (repositories.has(folder)) await moveSubmodule(join(path, folder), commit);
    // A repository that the last commit lacks goes like a file.
    const submodules = new Set(await gitListSubmodules(path));
    const others = files.filter((file) => !(repositories.has(file) && submodules.has(file)));
    if (others.length === 0) return;
    await withoutFormerLogs(
      path,
      async () => {
        await keepFiles(others, { move: true });
        // Where case is ignored, a renamed folder would take the files, and keep its name.
        for (const file of listRespelled(others)) await removeEmptyFolders(path, file);
        await writeCommitted(path, others);
      },
      others,
    );
    for (const file of others) await removeEmptyFolders(path, file);
  };
  if (files.some(isIgnoreFile)) return keepingIgnored(path, putBack);
  await putBack();
  return [];
}

async function writeCommitted(path: string, files: readonly string[]): Promise<void> {
  await unstagePaths(path, files);
  const wanted = new Set(files);
  const listMissing = async () =>
    (await readGit(["ls-files", "-z", "--deleted"], path, failure))
      .split("\0")
      .filter((file) => wanted.has(file));
  const stdin = (await listMissing()).join("\0");
  // Else git takes a file for changed that it writes with other line ends than were there before.
  const write = ["checkout-index", "--quiet", "--index", "-z", "--stdin"];
  const result = await runGit(write, path, { stdin });
  // Git also fails where somebody has written a file meanwhile, which is right.
  if (result.exitCode !== 0 && (await listMissing()).length > 0) throw gitFailure(failure, result);
  await announceLateTexts(path, files);
}
