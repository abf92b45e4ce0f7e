import { readdir, readlink } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { isWithin } from "#host/base/safe-paths.ts";

/** Git writes no file of these through a link, and people link hooks. */
const harmless = new Set(["hooks", "info", "objects"]);

/**
 * Refuses a repository with links that lead out of it: git follows them when it writes. By one at
 * `.git/logs/HEAD`, each commit would add its message to a file such as `~/.bashrc`.
 */
export async function assertNoLinksOut(repository: string, folder = repository): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory() && !harmless.has(entry.name)) await assertNoLinksOut(repository, path);
    if (!entry.isSymbolicLink() || harmless.has(entry.name)) continue;
    if (!isWithin(repository, resolve(dirname(path), await readlink(path))))
      throw preconditionError(
        `Git would write to another place through the link ${path}. Please remove it.`,
      );
  }
}
