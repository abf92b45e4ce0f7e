import { preconditionError } from "#bridge/shared/errors.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { type FolderOperation, writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { hasStartedAppChatStream } from "#host/chat/turns/running-streams.ts";
import { assertNoMergeOrRebase } from "#host/git/merges.ts";
import { gitLeaveVersion, gitShowVersion } from "#host/git/older-version.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { AppDatabase } from "./app-database.ts";
import { changeVersion } from "./change-version.ts";
import { syncCloudSandboxAfterVersionOperation } from "./deployments.ts";
import { appliedResult, type VersionOperationResult } from "./records.ts";
import { keepStrayCommits } from "./stray-commits.ts";

const log = createLogger("version_handlers");

export interface CheckoutVersionParams {
  appId: number;
  /** A preview checks out a version, a return a branch. */
  purpose: "preview" | "return";
  ref: string;
}

export function checkoutVersion({
  appId,
  purpose,
  ref,
}: CheckoutVersionParams): Promise<VersionOperationResult> {
  const request: FolderOperation = {
    operation: `checkout-version:${purpose}`,
    resources: ["provider", "repository", "runtime-config"],
    refuseWhenRecording: "check out this version",
    // A folder that outlives its app must be on its branch.
    allowDuringDeletion: purpose === "return",
  };
  return changeVersion(appId, request, async (path, app) => {
    // The answer would go on in the old version, and its work would belong to no branch.
    if (purpose === "preview" && hasStartedAppChatStream(appId)) {
      throw preconditionError(
        "Cannot view an earlier version while an answer is being written. Stop it or wait for its end.",
      );
    }
    // A checkout drops the state of a merge without a word.
    assertNoMergeOrRebase({ path }, "check out this version");
    const database = AppDatabase.of(app);
    const warnings = [await keepStrayCommits(path)];
    if (purpose === "return") warnings.push(...((await database?.leavePreview()) ?? []));
    else if (database) warnings.push(await database.enterPreview(ref));

    try {
      const { warning } = await writeInFolder(appId, request.operation, () =>
        replaceFiles(path, ({ keepFiles }) =>
          purpose === "preview"
            ? gitShowVersion({ path, version: ref, keepFiles })
            : gitLeaveVersion({ path, ref, keepFiles }),
        ),
      );
      warnings.push(warning ?? null);
    } catch (error) {
      if (database && purpose === "preview") await leavePreviewIfOnBranch(path, database);
      throw error;
    }
    await syncCloudSandboxAfterVersionOperation(appId);
    const message = warnings.filter(Boolean).join("\n");
    return appliedResult(app, message ? { kind: "warning", message } : null);
  });
}

/** An app on its branch must not write to the throwaway database of a preview. Never fails. */
export async function leavePreviewIfOnBranch(path: string, database: AppDatabase): Promise<void> {
  try {
    if ((await gitCurrentBranch({ path })) !== null) await database.leavePreview();
  } catch (error) {
    log.error("Failed to reconnect the development branch:", error);
  }
}
