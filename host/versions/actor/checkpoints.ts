// The state of each app's preview on disk, by which a later start finds what was interrupted.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { versionPreviewStateSchema } from "#bridge/shared/machines/version-preview.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { closed, noDiff, type VersionPreviewState } from "./state.ts";

const checkpointSchema = z.strictObject({
  version: z.literal([2, 3]),
  state: z.looseObject({ type: z.string() }),
});

/** In these the repository is on its branch, and there is nothing to return from. */
const unstoredStates = new Set(["closed", "viewing-diff", "browsing", "resolving-origin"]);

const folder = () => join(getUserDataPath(), "state-machines");
const fileOf = (appId: number) => join(folder(), `version-preview-${appId}.json`);

/** Throws on a file that is unreadable, invalid or another app's. */
export function loadCheckpoint(appId: number): VersionPreviewState {
  if (!existsSync(fileOf(appId))) return closed;
  const json: unknown = JSON.parse(readFileSync(fileOf(appId), "utf8"), (key, value) =>
    key === "session" ? { ...value, ...noDiff } : value,
  );
  const { state: stored } = checkpointSchema.parse(json);
  // Earlier versions of the application had a record of each restore.
  const { type, session } = stored;
  const isRestore = type === "restoring" || type === "restore-recovery-required";
  const state = versionPreviewStateSchema.parse(
    isRestore ? { type: "returning", session } : stored,
  );
  if (state.type === "closed") return closed;
  if (("session" in state ? state.session : state).appId !== appId)
    throw new Error("Version preview checkpoint belongs to another app");
  return state;
}

/** Synchronous: the state that names a step is on disk before the step begins. */
export function saveCheckpoint(appId: number, state: VersionPreviewState): void {
  if (unstoredStates.has(state.type)) {
    removeCheckpoint(appId);
    return;
  }
  // Until it has ended, the app is where it was before, or on its branch.
  if (state.type === "restoring") return;
  const text = JSON.stringify({ version: 3, state }, (key, value: unknown) =>
    Object.hasOwn(noDiff, key) ? undefined : value,
  );
  mkdirSync(folder(), { recursive: true });
  writeWholeFileSync(fileOf(appId), text);
}

export function removeCheckpoint(appId: number): void {
  rmSync(fileOf(appId), { force: true });
}

export function removeAllCheckpoints(): void {
  if (!existsSync(folder())) return;
  for (const name of readdirSync(folder())) {
    if (/^version-preview-\d+\.json(\.tmp)?$/.test(name)) rmSync(join(folder(), name));
  }
}
