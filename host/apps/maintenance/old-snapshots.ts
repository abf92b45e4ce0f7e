/*
 * Deletes certain refs and a leftover index file from the git folder of each project. The index
 * file also marks that there is work to do: it goes last, so if deleting the refs fails, it stays
 * and the next call tries again.
 */
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { runGit, runGitChecked } from "#host/git/run.ts";
import { listProjectFolders } from "../names.ts";

const logger = createLogger("changes");

/** An earlier version kept what answers had changed in commits, which other git clients show. Never fails. */
export async function dropOldSnapshots(): Promise<void> {
  for (const folder of listProjectFolders()) {
    const index = join(folder, ".git", "morvint-index");
    if (!existsSync(index)) continue;
    try {
      // Each ref is printed as a line like `delete refs/morvint/a`, which `update-ref --stdin`
      // reads as it is.
      const list = ["for-each-ref", "--format=delete %(refname)", "refs/morvint*", "refs/morvint/"];
      const { stdout: stdin } = await runGit(list, folder);
      await runGitChecked(["update-ref", "--stdin"], folder, undefined, { stdin });
      await rm(index, { force: true });
    } catch (error) {
      logger.warn(`Failed to remove old snapshots from ${folder}:`, error);
    }
  }
}
