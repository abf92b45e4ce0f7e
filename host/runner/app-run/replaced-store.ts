import { basename } from "node:path";
import { isStoredByServer } from "#host/apps/files/server-store.ts";
import type { OpenFile } from "#host/base/describe-processes.ts";
import { isWithin } from "#host/base/safe-paths.ts";

/**
 * Where a version or a discard has put another database in the place of the one that the server has open, everything
 * that is entered from then on would be gone with the server, or in a folder where nobody looks for it.
 *
 * SQLite may have the newest entries only in a log beside the database, though. Where git ignores that, it is still there,
 * and the next server would write it into the other database: the entries would be gone, and that one damaged.
 */
export function hasReplacedStore(
  files: readonly OpenFile[],
  { folder, kept }: { folder: string; kept: string },
): boolean {
  const logs = files
    .filter(({ path, isDeleted }) => !isDeleted && path.endsWith("-wal") && isWithin(folder, path))
    .map(({ path }) => basename(path));
  return files.some(
    ({ path, isDeleted }) =>
      isStoredByServer(path) &&
      (isWithin(kept, path) || (isDeleted && isWithin(folder, path))) &&
      !logs.includes(`${basename(path).replace(/-\w+$/, "")}-wal`),
  );
}
