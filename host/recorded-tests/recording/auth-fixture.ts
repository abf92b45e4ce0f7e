import { mkdir, rm } from "node:fs/promises";
import { dirname } from "node:path";
import type { TestAuthMode } from "#bridge/shared/recorder/records.ts";
import { createLogger } from "#host/base/logging.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { gitReadIndexEntries, gitRestoreIndexEntries, gitStageFile } from "#host/git/index.ts";
import { specFolder } from "../specs/paths.ts";
import { locateTestFile } from "../specs/test-files.ts";
import { readAppFile } from "../toolchain/project-files.ts";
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
  const fullPath = await locateTestFile(appPath, filepath, { followFinalSymlink: true });
  const previous = await readAppFile(appPath, filepath);
  const isUsers = previous !== undefined && !Object.values(authFixtures).includes(previous);
  if (isUsers || previous === authFixtures[mode]) return undefined;
  if (previous) log.info(`Regenerating ${filepath}: the recording used ${mode}`);

  const file = { path: appPath, filepath };
  const entries = await gitReadIndexEntries(file).catch((error: unknown) => {
    log.warn(`Couldn't snapshot the index entry for ${filepath}:`, error);
  });
  await mkdir(dirname(fullPath), { recursive: true });
  await writeWholeFile(fullPath, authFixtures[mode]);
  await stageWrittenFile(appPath, filepath);

  return async () => {
    try {
      if (previous === undefined) await rm(fullPath, { force: true });
      else await writeWholeFile(fullPath, previous);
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
