import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { hasVersions } from "#host/apps/app-records.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import type { KnownResult } from "#host/chat/known-files/known-files.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitUnstageMissing } from "#host/git/revert-commit.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import { reindexFileSymbols } from "../../code-index/symbol-index.ts";
import type { ToolCall } from "../../tool-set/tool.ts";

const log = createLogger("agent_files");

export interface FileChange {
  /** Relative to the app: what was written, moved or deleted. */
  paths: string[];
  /** More may have changed than the paths name, as below a folder. */
  needsFullSync?: boolean;
  knows?: KnownResult;
  /** For the model. */
  result: string;
}

/**
 * Runs a short change of the files that the call names, records it for an undo, and announces it.
 * Nobody else changes any meanwhile, so whatever takes long or needs another claim goes through
 * `announceChange`.
 */
export function changeFiles(
  call: ToolCall,
  change: (folder: string) => Promise<FileChange>,
): Promise<string> {
  // An undo would leave the change, and a sub-agent could change any file.
  if (call.places.length === 0)
    throw new Error("A tool that changes files names them in its `scopedPaths`");
  return announceChange(call, async () => {
    const write = async (folder: string) => {
      // The call may have waited, and a cancelled turn may be undone next.
      call.abortSignal?.throwIfAborted();
      const done = await change(folder);
      // A copied file is staged.
      if (hasVersions(call.appId, folder))
        await gitUnstageMissing({ path: folder, files: done.paths }).catch((error: unknown) =>
          log.warn("Failed to unstage what is gone:", error),
        );
      return done;
    };
    const { result, changes } = await writeForTurn(call, "agent-change", call.places, write);
    await call.knownFiles.follow(changes, result.knows);
    return result;
  });
}

/**
 * Announces what a change has done that claims the folder, and records itself, on its own. The calls
 * of one model step start together; they run in their order, or one of two edits of a file would be
 * lost.
 */
export function announceChange(call: ToolCall, change: () => Promise<FileChange>): Promise<string> {
  const { appId, inFolder } = call;
  return withKeyedLock(`agent-files:${appId}`, async () => {
    // The turn ends at a cancel without waiting for its tools, and the user may undo it next.
    call.abortSignal?.throwIfAborted();
    const { paths, needsFullSync, result } = await change();
    if (paths.length === 0) return result;
    await inFolder((folder) => reindexFileSymbols(folder, ...paths));
    scheduleCloudSandboxSync({ appId, changedPaths: paths, fullSync: needsFullSync });
    announceFileChanges(call);
    return result;
  });
}

export function announceFileChanges({ appId, sender, onFilesChanged }: ToolCall): void {
  publishInvalidations(
    [
      { family: "app", appId },
      { family: "uncommitted-files", appId },
    ],
    sender,
  );
  onFilesChanged();
}
