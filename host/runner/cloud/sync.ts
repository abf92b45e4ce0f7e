// Keeps the sandbox of each app that runs in the cloud in step with the app's folder.
import { posix, resolve } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { uploadSandboxFiles } from "./client.ts";
import { readChangedPaths, readCloudSandboxSnapshot } from "./files.ts";

const log = createLogger("cloud_sandbox_provider");

/** One response of a model writes many files; they go in one request. */
const debounceMs = 300;

interface ActiveCloudSandbox {
  appId: number;
  appPath: string;
  sandboxId: string;
  /** Receives the end of each upload: the text of its failure, or null. */
  onSyncStatus(errorMessage: string | null): void;
}

interface Session extends ActiveCloudSandbox {
  /** Changed or deleted; the upload looks which it is by then. */
  pendingPaths: Set<string>;
  needsFullSync: boolean;
  timer?: NodeJS.Timeout;
}

/** An app by its id, else by its folder. */
interface AppRef {
  appId?: number;
  appPath?: string;
}

const sessions = new Map<number, Session>();

/** One upload at a time: else an older version of a file could arrive last. */
const inTurn = <T>(sandboxId: string, upload: () => Promise<T>) =>
  withKeyedLock(`cloud-sync:${sandboxId}`, upload);

/** Uploads all files of an app to its new sandbox, and from then on each change, also of the meantime. */
export function fillCloudSandbox(sandbox: ActiveCloudSandbox) {
  const { appId, sandboxId } = sandbox;
  const appPath = resolve(sandbox.appPath);
  forgetSandboxSession(appId);
  sessions.set(appId, { ...sandbox, appPath, pendingPaths: new Set(), needsFullSync: false });
  return inTurn(sandboxId, async () => {
    const files = await readCloudSandboxSnapshot(appPath);
    return uploadSandboxFiles({ sandboxId, files, replaceAll: true });
  });
}

export function forgetSandboxSession(appId: number): void {
  clearTimeout(sessions.get(appId)?.timer);
  sessions.delete(appId);
}

/** Uploads a change of an app's files soon. Does nothing for an app that has no sandbox. */
export function scheduleCloudSandboxSync(
  change: AppRef & {
    changedPaths?: readonly string[];
    deletedPaths?: readonly string[];
    fullSync?: boolean;
    immediate?: boolean;
  },
): void {
  const session = findSession(change);
  if (!session) return;
  for (const given of [...(change.changedPaths ?? []), ...(change.deletedPaths ?? [])]) {
    const path = posix.normalize(given.replaceAll("\\", "/"));
    session.pendingPaths.add(path);
    // This file decides which of the others belong in the sandbox.
    if (posix.basename(path) === ".gitignore") session.needsFullSync = true;
  }
  if (change.fullSync) session.needsFullSync = true;
  clearTimeout(session.timer);
  session.timer = setTimeout(
    // A failure has been logged and reported.
    () => void uploadPending(session).catch(() => {}),
    change.immediate ? 0 : debounceMs,
  );
}

/** Uploads all files at once, as after a change of version. Throws when that fails. */
export async function syncCloudSandboxNow(app: AppRef): Promise<void> {
  const session = findSession(app);
  if (!session) return;
  clearTimeout(session.timer);
  session.needsFullSync = true;
  await uploadPending(session);
}

/** Uploads now what waits, so that a restart finds it. */
export async function finishCloudSandboxSync(appId: number): Promise<void> {
  const session = sessions.get(appId);
  if (!session) return;
  clearTimeout(session.timer);
  // A failure has been logged and reported.
  await uploadPending(session).catch(() => {});
}

function findSession({ appId, appPath }: AppRef): Session | undefined {
  const byId = appId === undefined ? undefined : sessions.get(appId);
  if (byId || appPath === undefined) return byId;
  return [...sessions.values()].find((session) => session.appPath === resolve(appPath));
}

function uploadPending(session: Session): Promise<void> {
  const { appId, sandboxId, pendingPaths, onSyncStatus } = session;
  const target = `cloud sandbox ${sandboxId} for app ${appId}`;
  return inTurn(sandboxId, async () => {
    const [paths, replaceAll] = [[...pendingPaths], session.needsFullSync];
    if (sessions.get(appId) !== session || (!replaceAll && paths.length === 0)) return;
    pendingPaths.clear();
    session.needsFullSync = false;
    try {
      if (replaceAll) {
        const files = await readCloudSandboxSnapshot(session.appPath);
        await uploadSandboxFiles({ sandboxId, files, replaceAll });
        log.info(`Synced full app snapshot to ${target}.`);
      } else {
        const { files, deleted } = await readChangedPaths(session.appPath, paths);
        await uploadSandboxFiles({ sandboxId, files, deletedFiles: deleted.toSorted() });
        const counts = `fileCount=${files.size} deletedCount=${deleted.length}`;
        log.info(`Synced incremental app snapshot to ${target}. ${counts}.`);
      }
      onSyncStatus(null);
    } catch (error) {
      // Nobody knows what has arrived, and the next change must bring it along.
      session.needsFullSync = true;
      log.error(`Failed to sync app snapshot to ${target}:`, error);
      onSyncStatus(`Cloud sandbox sync failed: ${errorMessage(error)}`);
      throw error;
    }
  });
}
