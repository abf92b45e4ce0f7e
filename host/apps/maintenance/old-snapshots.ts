import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { type AppRecord, db } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { runGit, runGitChecked } from "#host/git/index.ts";

const logger = createLogger("changes");

/** An earlier version kept what answers had changed in commits, which other git clients show. Never fails. */
export async function dropOldSnapshots(apps: {
  /** Not from the path alone: that of a chat project is empty. */
  resolveAppDirectory(app: AppRecord): string;
}): Promise<void> {
  for (const folder of db.query.apps.findMany().sync().map(apps.resolveAppDirectory)) {
    const index = join(folder, ".git", "morvint-index");
    if (!existsSync(index)) continue;
    try {
      const list = ["for-each-ref", "--format=delete %(refname)", "refs/morvint*", "refs/morvint/"];
      const { stdout: stdin } = await runGit(list, folder);
      await runGitChecked(["update-ref", "--stdin"], folder, undefined, undefined, { stdin });
      await rm(index, { force: true });
    } catch (error) {
      logger.warn(`Failed to remove old snapshots from ${folder}:`, error);
    }
  }
}
