/*
 * Puts the sign-in helper that recorded tests import into the app's project and stages it in git.
 * It compares the existing text with the known templates, so a file the user has edited stays as
 * it is. When it does write, it returns a function that puts back both the file and its index
 * entry; undefined means there is nothing to undo.
 */
import type { TestAuthMode } from "#bridge/shared/recorder/records.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  readProjectText,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import {
  gitReadIndexEntries,
  gitRestoreIndexEntries,
  gitStageFile,
} from "#host/git/working-tree.ts";
import { specFolder } from "../specs/paths.ts";
import { authFixtures } from "./fixture-templates.ts";

const log = createLogger("test_assertion_handlers");

const filepath = `${specFolder}/fixtures/test-user.ts`;

/** Takes a write back, in the files and in git's index. Never rejects. */
export type Undo = () => Promise<void>;

/** Replaces an existing fixture only when it is the unchanged one of the other mode. */
export async function writeAuthFixture(
  appPath: string,
  mode: TestAuthMode,
): Promise<Undo | undefined> {
  if (mode === "none") return undefined;
  const previous = await readProjectText(appPath, filepath);
  // One changed character is enough to make the file the user's, and so is an empty file. A
  // missing file is not, and gets written.
  const isUsers = previous !== null && !Object.values(authFixtures).includes(previous);
  if (isUsers || previous === authFixtures[mode]) return undefined;
  if (previous) log.info(`Regenerating ${filepath}: the recording used ${mode}`);

  const file = { path: appPath, filepath };
  // Taken before the write and the staging, since staging replaces the entry. If it fails,
  // `entries` is undefined and the undo takes its fallback.
  const entries = await gitReadIndexEntries(file).catch((error: unknown) => {
    log.warn(`Couldn't snapshot the index entry for ${filepath}:`, error);
  });
  await writeProjectFile(appPath, filepath, authFixtures[mode]);
  await stageWrittenFile(appPath, filepath);

  return async () => {
    try {
      if (previous === null) await removeProjectEntry(appPath, filepath);
      else await writeProjectFile(appPath, filepath, previous);
      // Runs after the file is back, because without a snapshot it stages what is then on disk.
      await (entries ? gitRestoreIndexEntries({ ...file, entries }) : gitStageFile(file));
    } catch (error) {
      log.error(`Couldn't restore ${filepath} after a failed approval:`, error);
    }
  };
}

/** A file that git refuses is written all the same. */
export async function stageWrittenFile(appPath: string, file: string): Promise<void> {
  await gitStageFile({ path: appPath, filepath: file }).catch((error: unknown) =>
    log.warn(`Wrote ${file} but couldn't git-add it:`, error),
  );
}
