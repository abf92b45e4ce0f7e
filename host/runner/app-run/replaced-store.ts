import { isStoredByServer } from "#host/apps/files/server-store.ts";
import type { OpenFile } from "#host/base/describe-processes.ts";
import { isWithin } from "#host/base/safe-paths.ts";

/**
 * Where a version or a discard has put another database in the place of the one that the server has open, everything
 * that is entered from then on would be gone with the server, or in a folder where nobody looks for it.
 */
export const hasReplacedStore = (
  files: readonly OpenFile[],
  { folder, kept }: { folder: string; kept: string },
): boolean =>
  files.some(
    ({ path, isDeleted }) =>
      isStoredByServer(path) && (isWithin(kept, path) || (isDeleted && isWithin(folder, path))),
  );

/**
 * What SQLite keeps beside a database that is gone. Git leaves it there where the user himself switches branches, and the
 * next server would write it into the other database.
 */
export function listFormerLogs(files: readonly OpenFile[]): string[] {
  const gone = new Set(files.flatMap(({ path, isDeleted }) => (isDeleted ? path : [])));
  const present = new Set(files.flatMap(({ path, isDeleted }) => (isDeleted ? [] : path)));
  const isFormer = (database: string) => gone.has(database) && !present.has(database);
  return [...present].filter((path) => /-(?:wal|shm)$/.test(path) && isFormer(path.slice(0, -4)));
}
