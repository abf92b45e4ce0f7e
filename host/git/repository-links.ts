import { readdir, readlink, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { isMissing, isWithin } from "#host/base/safe-paths.ts";

/**
 * Refuses a project whose `.git` leads elsewhere. `places` are the folders of its repository; a worktree
 * has a second one, which it shares.
 */
export async function assertOwnRepository(project: string, places: string[]): Promise<void> {
  try {
    const [folder, ...found] = await Promise.all([project, ...places].map((one) => realpath(one)));
    // A model would read that project's history, and our commits would change it.
    if (found[0] && basename(found[0]) === ".git" && dirname(found[0]) !== folder)
      throw preconditionError(
        `The .git of ${project} leads to the repository of ${dirname(found[0])}. Please remove it.`,
      );
    for (const place of found) await assertNoLinksOut(place);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

/** Git writes no file of these through a link, and people link hooks. */
const harmless = new Set(["hooks", "info", "objects"]);

/** By a link at `.git/logs/HEAD`, each commit would add its message to a file such as `~/.bashrc`. */
async function assertNoLinksOut(repository: string, folder = repository): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (harmless.has(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await assertNoLinksOut(repository, path);
    if (entry.isSymbolicLink() && !isWithin(repository, resolve(folder, await readlink(path))))
      throw preconditionError(
        `Git would write to another place through the link ${path}. Please remove it.`,
      );
  }
}
