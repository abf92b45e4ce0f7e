import { join } from "node:path";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { safeRef } from "./arguments.ts";
import { removeEmptyFolders } from "./empty-folders.ts";
import { readHead } from "./head.ts";
import { assertReplaceable } from "./replaceable.ts";
import { readGitPlain, runGit } from "./run.ts";

const stampOf = (path: string, file: string): string | undefined => {
  const entry = findEntrySync(join(path, file));
  return entry && `${entry.ino} ${entry.ctimeMs}`;
};

/**
 * To be called before git replaces the files by those of a version. Git ends halfway where it can't get the content of
 * one, as when Git LFS or the server of a partial clone is out of reach: the next version would hold the mixture. The
 * returned function then gives the app its files back, but for what somebody has saved meanwhile.
 */
export async function noteFilesBefore(
  path: string,
  version: string,
  replaced?: readonly string[],
): Promise<() => Promise<void>> {
  const files = replaced ?? (await assertReplaceable(path, version));
  const head = await readHead(path);
  const before = new Map(files.map((file) => [file, stampOf(path, file)]));
  return async () => {
    // The step was not what has failed.
    if ((await readHead(path))?.commit !== head?.commit) return;
    const touched = files.filter((file) => stampOf(path, file) !== before.get(file));
    for (const file of await selectWritten(path, version, touched)) {
      await removeProjectEntry(path, file);
      await removeEmptyFolders(path, file);
    }
    await writeMissing(
      path,
      touched.filter((file) => before.get(file)),
    );
  };
}

/** Which of the files are there as the version holds them. */
async function selectWritten(path: string, version: string, files: readonly string[]) {
  const list = ["ls-tree", "-r", "-z", safeRef(version)];
  const entries = (await runGit(list, path)).stdout.matchAll(/\d+ \w+ (\w+)\t([^\0]+)/g);
  const blobs = new Map(Array.from(entries, ([, blob, file]) => [file, blob]));
  const kindOf = (file: string) => findEntrySync(join(path, file));
  const links = files.filter((file) => kindOf(file)?.isSymbolicLink());
  const texts = files.filter((file) => kindOf(file)?.isFile());
  const stdin = texts.map((file) => `${file}\n`).join("");
  const { stdout } = await runGit(["hash-object", "--stdin-paths"], path, { stdin });
  const hashes = stdout.split("\n");
  return [...links, ...texts.filter((file, index) => hashes[index] === blobs.get(file))];
}

/** Leaves alone what is there. */
async function writeMissing(path: string, files: readonly string[]): Promise<void> {
  const wanted = new Set(files);
  const listMissing = async () =>
    (await readGitPlain(["ls-files", "-z", "--deleted"], path))
      .split("\0")
      .filter((file) => wanted.has(file));
  const write = (some: readonly string[]) =>
    runGit(["checkout-index", "--quiet", "--index", "-z", "--stdin"], path, {
      stdin: some.join("\0"),
    });
  if ((await write(await listMissing())).exitCode === 0) return;
  // One that is out of reach would keep all others away.
  for (const file of await listMissing()) await write([file]);
}
