import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/folders.ts";

/** Git LFS sends its files by this hook. Without it, a push would leave them out and succeed. */
const prePush = `#!/bin/sh
[ ! -d "$(git rev-parse --git-common-dir)/lfs" ] || exec git lfs pre-push "$@"
`;

/** Returns the folder of the hooks that run where those of a project may not. */
export async function writeOwnHooks(): Promise<string> {
  const folder = join(getUserDataPath(), "git-hooks");
  const file = join(folder, "pre-push");
  // A program such as `git lfs update --force` takes it for the folder of the one repository in which it runs.
  for (const name of await readdir(folder).catch(() => []))
    if (/^(?!pre-push$)\w/.test(name))
      await rm(join(folder, name), { recursive: true, force: true });
  if ((await readFile(file, "utf8").catch(() => null)) === prePush) return folder;
  await mkdir(folder, { recursive: true });
  await writeWholeFile(file, prePush, { flushNew: false, mode: 0o700 });
  return folder;
}
