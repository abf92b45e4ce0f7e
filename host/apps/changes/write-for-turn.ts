import { locateEntry } from "#host/base/project-folder.ts";
import { fromAppRoot } from "../files/from-app-root.ts";
import { writeInFolder } from "../work-in-folder.ts";
import { type EntryChange, recordChange } from "./record.ts";

export interface ProjectTurn {
  appId: number;
  requestId: string;
}

/**
 * `writeInFolder` for a turn, so that an undo can take back what it does. `places` are the files and
 * folders that it may change, as the model names them.
 */
export function writeForTurn<T>(
  { appId, requestId }: ProjectTurn,
  operation: string,
  places: readonly string[],
  write: (folder: string) => Promise<T>,
): Promise<{ result: T; changes: EntryChange[] }> {
  return writeInFolder(appId, operation, async (folder) =>
    recordChange({ folder, record: requestId }, await locateAll(folder, places), () =>
      write(folder),
    ),
  );
}

/** The real places: of a link, its own and the one that it leads to. */
async function locateAll(folder: string, places: readonly string[]): Promise<string[]> {
  const located = places.flatMap((place) =>
    [true, false].map(async (followFinalSymlink) => {
      const options = { followFinalSymlink };
      return (await locateEntry(folder, fromAppRoot(folder, place), options)).relativePath;
    }),
  );
  // The change itself refuses a path that leads elsewhere.
  const found = await Promise.allSettled(located);
  return [...new Set(found.flatMap((one) => ("value" in one ? one.value : [])))];
}
