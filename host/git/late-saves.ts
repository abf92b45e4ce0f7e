import { holdFiles, type LostFile } from "#host/base/held-files.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { changeProjectFile, writeProjectFile } from "#host/base/project-folder.ts";
import { readHead } from "./head.ts";
import { runGit } from "./run.ts";

const log = createLogger("git_utils");

/**
 * Runs a step of git that replaces these files. Git looks at all of them before it replaces the first, and for thousands
 * that takes seconds. What another program writes into one in between would go with the old file. It is put in the place
 * of the new one, as if it had been saved a moment later.
 */
export async function keepingSaves<T>(
  path: string,
  files: readonly string[],
  step: () => Promise<T>,
): Promise<T> {
  const left = await readHead(path);
  const held = await holdFiles(path, files);
  try {
    return await step();
  } finally {
    try {
      // Whoever saves all files may have dozens open.
      await mapConcurrently(held.takeLost(), 8, async (file) => {
        if (!(await isInVersion(path, left?.commit, file))) await putBack(path, file);
      });
    } catch (error) {
      log.error("Failed to put back what another program has saved:", error);
    } finally {
      held.release();
    }
  }
}

/** Some programs save all files, also those that nobody has changed. */
async function isInVersion(path: string, commit: string | undefined, file: LostFile) {
  const hash = ["hash-object", "--stdin", `--path=${file.path}`];
  const [saved, held] = await Promise.all([
    runGit(hash, path, { stdin: file.content }),
    runGit(["rev-parse", "--verify", "--quiet", `${commit}:${file.path}`], path),
  ]);
  return held.stdout !== "" && held.stdout === saved.stdout;
}

async function putBack(path: string, { path: file, content }: LostFile): Promise<void> {
  const isPutBack = await changeProjectFile(path, file, async (options) => {
    // What has been saved yet again counts.
    const list = ["--literal-pathspecs", "ls-files", "--modified", "--others", "--", file];
    if ((await runGit(list, path)).stdout !== "") return false;
    await writeProjectFile(path, file, content, options);
    return true;
  });
  if (isPutBack) log.info(`Put back what another program has saved in ${file}`);
}
