import { preconditionError } from "#bridge/shared/errors.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { keepStore } from "#host/apps/files/server-store.ts";
import { type FolderOperation, writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { assertNoAnswerBegun } from "#host/chat/turns/running-streams.ts";
import { assertNoMergeOrRebase } from "#host/git/merges.ts";
import { gitLeaveVersion, gitShowVersion } from "#host/git/older-version.ts";
import { findStrayCommit, gitCurrentBranch } from "#host/git/refs.ts";
import { AppDatabase } from "./app-database.ts";
import { changeVersion } from "./change-version.ts";
import { momentOfVersion, planRestore } from "./data-return.ts";
import { describeOtherDatabase, syncCloudSandboxAfterVersionOperation } from "./deployments.ts";
import { appliedResult, describeOfOtherUsers, type VersionOperationResult } from "./records.ts";
import { resolveRestoreBranch } from "./restore-version.ts";
import { keepStrayCommits } from "./stray-commits.ts";

const log = createLogger("version_handlers");

export interface CheckoutVersionParams {
  appId: number;
  /** A preview checks out a version, a return a branch. */
  purpose: "preview" | "return";
  ref: string;
  /** Where the preview began, if it leads from one version to the next. */
  originBranch?: string | null;
  /** Nobody reads where edits would be kept, so the app stays where they are. */
  isUnwatched?: boolean;
}

export function checkoutVersion({
  appId,
  purpose,
  ref,
  originBranch = null,
  isUnwatched = false,
}: CheckoutVersionParams): Promise<VersionOperationResult> {
  const request: FolderOperation = {
    operation: `checkout-version:${purpose}`,
    resources: ["provider", "repository", "runtime-config"],
    refuseWhenRecording: "check out this version",
    // A folder that outlives its app must be on its branch.
    allowDuringDeletion: purpose === "return",
  };
  return changeVersion(appId, request, async (path, app) => {
    if (purpose === "preview") assertNoAnswerBegun(appId, "view an earlier version");
    // A checkout drops the state of a merge without a word.
    assertNoMergeOrRebase({ path }, "check out this version");
    if (isUnwatched && (await findStrayCommit(path)) !== null) throw stays("Commits");
    const database = AppDatabase.of(app);
    const warnings = [await keepStrayCommits(path)];
    const leaveData = async () => warnings.push(...((await database?.leavePreview()) ?? []));
    if (database && purpose === "preview") {
      // The user sees the data that a restore would bring back.
      const restored = await momentOfVersion(appId, path, ref);
      const { head } = await resolveRestoreBranch(path, originBranch);
      const { moment } = planRestore(app, restored, head);
      warnings.push(await database.enterPreview(moment?.time));
    } else if (!isUnwatched) await leaveData();

    // From one look to the next, the user still compares with the newest version.
    const isLooking = (await gitCurrentBranch({ path })) === null;
    const shown = isLooking && originBranch ? `refs/heads/${originBranch}` : undefined;
    const isLook = purpose === "preview";
    const describeStore = isLook || !isLooking ? await keepStore(path, shown) : null;
    try {
      const { result: ofOtherUsers, warning } = await writeInFolder(appId, request.operation, () =>
        replaceFiles(path, async ({ keepFiles }) => {
          if (purpose === "preview") return gitShowVersion({ path, version: ref, keepFiles });
          await gitLeaveVersion({ path, ref, keepFiles: isUnwatched ? refuse : keepFiles });
          return [];
        }),
      );
      warnings.push(warning ?? null, describeOfOtherUsers(ofOtherUsers));
      if (describeStore) warnings.push(await describeStore({ isLook }));
      if (isLook) warnings.push(await describeOtherDatabase(app));
      // Where the version stays, its code must not meet the present data.
      if (isUnwatched) await leaveData();
    } catch (error) {
      if (database && purpose === "preview") await leavePreviewIfOnBranch(path, database);
      throw error;
    }
    await syncCloudSandboxAfterVersionOperation(appId);
    const message = warnings.filter(Boolean).join("\n");
    return appliedResult(app, message ? { kind: "warning", message } : null);
  });
}

const stays = (what: string) =>
  preconditionError(`${what} at the earlier version would be put aside.`);
const refuse = () => Promise.reject(stays("Edits"));

/** An app on its branch must not write to the throwaway database of a preview. Never fails. */
export async function leavePreviewIfOnBranch(path: string, database: AppDatabase): Promise<void> {
  try {
    if ((await gitCurrentBranch({ path })) !== null) await database.leavePreview();
  } catch (error) {
    log.error("Failed to reconnect the development branch:", error);
  }
}
