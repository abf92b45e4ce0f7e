import { existsSync } from "node:fs";
import { join } from "node:path";
import { and, eq, isNotNull, ne, or } from "drizzle-orm";
import { normalizeAppName } from "#bridge/shared/app-names.ts";
import { externalError, notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import { type AppRecord, apps, db, versions } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitService } from "#host/git/git-service.ts";
import { copyLocalExcludes } from "#host/git/local-excludes.ts";
import { runGit } from "#host/git/run.ts";
import { gitInit } from "#host/git/working-tree.ts";
import { assertHasCode, findApp, isOnTestBranch } from "./app-records.ts";
import { assertKeepsPackages } from "./files/workspace.ts";
import { copyProject } from "./folders/copy-project.ts";
import { placeFolder, withStagingFolder } from "./folders/staging.ts";
import { assertNameIsFree, findAppPlace } from "./new-app-place.ts";
import { readResourceClaim } from "./operation-coordinator.ts";
import { assertNotRecording } from "./recording-holds.ts";
import type { AppCloud, AppServices } from "./services.ts";
import { type FolderOperation, workInFolder } from "./work-in-folder.ts";

const log = createLogger("app_handlers");

const action = "duplicate this app";

/** Makes an app of its own from another one; it belongs to none of the other's outside services. */
export async function copyApp(
  { cloud, returnToBranch }: Pick<AppServices, "cloud" | "returnToBranch">,
  {
    appId,
    newAppName,
    withHistory,
  }: {
    appId: number;
    newAppName: string;
    withHistory: boolean;
  },
): Promise<AppRecord> {
  const name = normalizeAppName(newAppName);
  assertNameIsFree(name);
  const original = findApp(appId);
  if (!original) throw notFoundError("Original app not found.");
  assertHasCode(original, "duplicated");
  // Leaving its branch would wait for the end of the recording.
  assertNotRecording(appId, action);
  if (isOnTestBranch(original)) await leaveTestBranch(cloud, original);
  // Nothing would lead the copy from an earlier version to its branch, and to its own database.
  await returnToBranch(appId);
  const request: FolderOperation = {
    operation: "copy-app",
    resources: [readResourceClaim("runtime-config"), readResourceClaim("files")],
    refuseWhenRecording: action,
  };
  return workInFolder(appId, request, async (folder, source) => {
    assertOnRealDatabase(source);
    const target = findAppPlace(name);
    await assertKeepsPackages(folder, target.folder, { isMove: false });
    return withStagingFolder(target.parent, async (staging) => {
      await copyFiles(folder, staging, withHistory);
      // The history of a submodule stays with its original.
      if (!existsSync(join(staging, ".git"))) {
        await gitInit({ path: staging });
        await copyLocalExcludes(folder, staging);
        await gitService.initRepoWithInitialCommit({ path: staging, isMadeHere: false });
      } else {
        await forgetOrigin(staging);
      }

      return placeFolder(staging, () => {
        assertNameIsFree(name);
        const { path, folder: place } = findAppPlace(name);
        const store = () => {
          const { installCommand, startCommand, previewUrl, themeId, chatContext } = source;
          const copy = db
            .insert(apps)
            .values({
              name,
              path,
              installCommand,
              startCommand,
              previewUrl,
              // The model keeps to the style, and is not shown what the user has excluded.
              themeId,
              chatContext,
            })
            .returning()
            .get();
          if (withHistory) copyVersionMarks(source.id, copy.id);
          return copy;
        };
        return { place, store };
      });
    });
  });
}

async function leaveTestBranch(cloud: AppCloud, app: AppRecord): Promise<void> {
  await cloud.leaveTestBranch(app).catch((error: unknown) => {
    log.error(`App ${app.id}: failed to recover a prior test branch before duplicating:`, error);
  });
}

/**
 * The copy's `.env.local` would point at a temporary branch for good. Asked when the copy begins: a
 * test for which it has waited may have failed to clean up.
 */
function assertOnRealDatabase(app: AppRecord): void {
  if (!isOnTestBranch(app)) return;
  throw preconditionError(
    "Morvint Studio couldn't restore this app's real database settings from a previous test or recording session. Retry after checking the Neon connection.",
  );
}

async function copyFiles(folder: string, target: string, withHistory: boolean): Promise<void> {
  try {
    await copyProject(folder, target, { withHistory });
  } catch (error) {
    log.error("Failed to copy app directory:", error);
    throw externalError("Failed to copy app directory.", error);
  }
}

/**
 * A "git push" from the copy would replace what the original has published. The branches stay: they tell
 * that others have made the project, too.
 */
async function forgetOrigin(copy: string): Promise<void> {
  const { exitCode } = await runGit(["remote", "rename", "origin", "original"], copy);
  if (exitCode !== 0) return;
  // Git removes the branches that it would fetch.
  await runGit(["config", "--unset-all", "remote.original.fetch"], copy);
  await runGit(["remote", "remove", "original"], copy);
}

function copyVersionMarks(sourceId: number, copyId: number): void {
  const isMarked = or(
    eq(versions.isFavorite, true),
    and(isNotNull(versions.note), ne(versions.note, "")),
  );
  const { commitHash, isFavorite, note } = versions;
  const marks = db
    .select({ commitHash, isFavorite, note })
    .from(versions)
    .where(and(eq(versions.appId, sourceId), isMarked))
    .all();
  for (const mark of marks)
    db.insert(versions)
      .values({ appId: copyId, ...mark })
      .run();
}
