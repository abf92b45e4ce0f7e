/*
 * Finds Playwright specs in the legacy folder and moves the requested ones to the spec folder with
 * their support files. Detection and migration both start from the import map; migration then
 * checks the requested paths, has the plan made and carries it out file by file. A refused or
 * failed spec becomes an entry in the results, so the others still go ahead.
 */
import { join } from "node:path";
import type { LegacyTestFile, LegacyTestMoveResult } from "#bridge/contracts/tests.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { moveEntry } from "#host/apps/files/transfer.ts";
import { createLogger } from "#host/base/logging.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { gitRemoveFile, gitStageFile } from "#host/git/working-tree.ts";
import {
  findLegacyPlaywrightSpecs,
  planLegacyTestMigration,
  readLegacyImports,
  toE2eTestsPath,
} from "./legacy-plan.ts";
import { byLocale, legacySpecFolder, normalizeSpecPath } from "./paths.ts";
import { changeTestFiles } from "./test-files.ts";

const log = createLogger("legacy_test_migration");

export async function detectLegacyTests(appPath: string): Promise<LegacyTestFile[]> {
  return Promise.all(
    findLegacyPlaywrightSpecs(await readLegacyImports(appPath)).map(async (file) => ({
      file,
      targetExists: (await findEntry(join(appPath, toE2eTestsPath(file)))) !== undefined,
    })),
  );
}

/** The moves are staged, and left for the user to commit. */
export function migrateLegacyTests(appId: number, requested: readonly string[]) {
  const operation = "migrate-legacy-tests";
  const request = { appId, operation, refuseWhenRecording: "migrate legacy tests" };
  return changeTestFiles(request, async (appPath) => {
    // Read again inside the queued work, because the files may have changed since they were
    // detected.
    const imports = await readLegacyImports(appPath);
    const known = findLegacyPlaywrightSpecs(imports);
    const results: LegacyTestMoveResult[] = [];
    const refuse = (file: string, error: string) => results.push({ file, ok: false, error });
    const selected: string[] = [];
    // A spec requested twice is still planned once, because the plan filters its own files by this
    // list.
    for (const path of requested) {
      const file = normalizeSpecPath(path, legacySpecFolder);
      if (!file) refuse(path, "Not a valid tests/*.spec.{ts,tsx,js,jsx} path");
      else if (known.includes(file)) selected.push(file);
      else refuse(file, "Not a Playwright spec in tests/");
    }

    const plan = await planLegacyTestMigration(appPath, imports, selected);
    const movedSupportFiles: string[] = [];
    const skipped = [...plan.skippedSupportFiles];
    // Support files go before the specs that import them. One that fails to move is reported with
    // the skipped files.
    for (const file of plan.supportFiles)
      ((await moveLegacyFile(appPath, file)).ok ? movedSupportFiles : skipped).push(file);
    for (const file of plan.movableSpecs) results.push(await moveLegacyFile(appPath, file));
    for (const { file, reason } of plan.blockedSpecs) refuse(file, reason);
    return { results, movedSupportFiles, skippedSupportFiles: skipped.toSorted(byLocale) };
  });
}

async function moveLegacyFile(appPath: string, file: string): Promise<LegacyTestMoveResult> {
  const target = toE2eTestsPath(file);
  try {
    const from = await locateEntry(appPath, file, { followFinalSymlink: false });
    // The file may have gone since the imports were read.
    if (!(await findEntry(from.fullPath))) throw new Error("Source file no longer exists");
    const to = await locateEntry(appPath, target, { followFinalSymlink: false });
    await moveEntry(appPath, from, to, { displayPath: target });
  } catch (error) {
    log.warn(`Failed to migrate ${file}: ${errorMessage(error)}`);
    return { file, ok: false, error: errorMessage(error) };
  }
  // From here on the file is in its new place, so a failure in git is logged and the move still
  // counts as done. Staging the new path and removing the old one lets git show a rename.
  await gitStageFile({ path: appPath, filepath: target }).catch((error: unknown) =>
    log.warn(`Moved ${file} but couldn't git-add ${target}:`, error),
  );
  await gitRemoveFile({ path: appPath, filepath: file }).catch((error: unknown) =>
    log.warn(`Moved ${file} but couldn't git-remove it (likely untracked):`, error),
  );
  return { file, ok: true, movedTo: target };
}
