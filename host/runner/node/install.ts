/*
 * Installs the managed Node.js: download, checksum, unpacking, with progress reported on the way.
 * Callers share one run through `running`, so a second request adds its listener and gets the same
 * result. Cancelling aborts that run for all who have joined it. At a later start, the upgrade
 * either removes old versions or, if the current one is absent, installs it by the same path.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { ManagedNodeInstallProgress } from "#bridge/contracts/system.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { sha256OfFile } from "#host/base/sha256-of-file.ts";
import { type NodeArchive, pickNodeArchive } from "./archives.ts";
import { download, type NetworkSession } from "./download.ts";
import { ManagedNodeInstallError } from "./install-error.ts";
import {
  getManagedNodeRoot,
  hasExecutable,
  installedVersions,
  managedNodeVersion,
} from "./installation.ts";
import { refreshNodeSearchPath } from "./search-path.ts";
import { discard, installArchive } from "./unpack.ts";

const log = createLogger("managed_node");

type ProgressListener = (progress: ManagedNodeInstallProgress) => void;

/**
 * Null when no install is under way. It is set before the first step can settle, and cleared once
 * the run has ended and its archive was discarded.
 */
let running: {
  controller: AbortController;
  listeners: Set<ProgressListener>;
  result: Promise<string>;
} | null = null;

/** Starts the install or joins the running one, and resolves the installed version. */
export async function installManagedNode(
  session: NetworkSession,
  onProgress: ProgressListener,
  archive: NodeArchive | null = pickNodeArchive(),
): Promise<string> {
  // A cancelled run is still cleaning up. Joining it would hand its cancellation to a caller who
  // wants a new install, so wait for its end and start afresh.
  if (running?.controller.signal.aborted) {
    await running.result.catch(() => {});
    return installManagedNode(session, onProgress, archive);
  }
  if (!archive) {
    const message = "A managed Node.js is currently available on Windows and macOS.";
    throw new ManagedNodeInstallError(message, "unsupported");
  }
  // Whoever joins gets the archive and session of the first caller; their own go unused.
  running ??= beginInstall(session, archive);
  running.listeners.add(onProgress);
  return running.result;
}

export function cancelManagedNodeInstall(): void {
  const message = "Managed Node.js install was cancelled.";
  // The reason given here is what the waiting callers receive when `throwIfAborted` throws it.
  running?.controller.abort(new VelkrinStudioError(message, ErrorKind.UserCancelled));
}

/**
 * Replaces a managed Node.js that an earlier version of the application has installed. Apps may run on
 * that until the application ends, so only the next start removes it.
 */
export async function upgradeManagedNodeInBackground(session: NetworkSession): Promise<void> {
  const installed = installedVersions();
  if (hasExecutable(managedNodeVersion)) {
    for (const version of installed.filter((name) => name !== managedNodeVersion)) {
      const failure = `Failed to clean up old managed Node.js version ${version}:`;
      await discard(join(getManagedNodeRoot(), version), failure);
    }
  } else if (installed.length > 0) {
    // Reached only if some version was installed before; a user who never had a managed Node.js
    // gets none here.
    await installManagedNode(session, () => {})
      .then(refreshNodeSearchPath)
      .catch((error: unknown) =>
        log.warn("Failed to upgrade managed Node.js in background:", error),
      );
  }
}

function beginInstall(session: NetworkSession, archive: NodeArchive) {
  const controller = new AbortController();
  const listeners = new Set<ProgressListener>();
  const report: ProgressListener = (progress) => {
    // A listener that throws must not reach the install: within `downloadVerified` it would pass
    // for a failed download and send it to the next address.
    for (const listener of listeners) {
      try {
        listener(progress);
      } catch (error) {
        log.warn("Managed Node.js progress listener failed:", error);
      }
    }
  };
  const downloading = { session, signal: controller.signal };
  const result = install(archive, downloading, report).finally(() => (running = null));
  return { controller, listeners, result };
}

interface Downloading {
  session: NetworkSession;
  signal: AbortSignal;
}

async function install(archive: NodeArchive, downloading: Downloading, report: ProgressListener) {
  const { signal } = downloading;
  const downloads = join(getManagedNodeRoot(), "tmp");
  await mkdir(downloads, { recursive: true });
  const file = join(downloads, archive.name);
  try {
    await downloadVerified(archive, file, downloading, report);
    report({ phase: "extracting", percent: 97 });
    const onUnpacked = () => report({ phase: "installing", percent: 99 });
    await installArchive(file, { version: archive.version, signal, onUnpacked });
    report({ phase: "done", percent: 100 });
    return archive.version;
  } finally {
    await discard(file, "Failed to remove managed Node.js archive:");
  }
}

/** Goes on to the mirror when a download fails or is not the published archive. */
async function downloadVerified(
  { urls, sha256 }: NodeArchive,
  file: string,
  { session, signal }: Downloading,
  report: ProgressListener,
): Promise<void> {
  let failure: unknown;
  for (const url of urls) {
    // Starts below 0 so that the first 0 is reported. Later calls with the same percent are
    // dropped, and a second address begins at 0 again.
    let reported = -1;
    const onProgress = (share: number) => {
      // The download takes up 0 to 95, and the later phases the rest: a share of 0.5 gives 48.
      const percent = Math.round(share * 95);
      if (percent !== reported) report({ phase: "downloading", percent });
      reported = percent;
    };
    try {
      onProgress(0);
      await download(url, file, { session, signal, onProgress });
      report({ phase: "verifying", percent: 96 });
      // Another checksum is no exception: the loop goes on to the next address, which overwrites
      // the file.
      if ((await sha256OfFile(file)) === sha256) return;
      const message = "Downloaded Node.js did not match the expected checksum.";
      failure = new ManagedNodeInstallError(message, "checksum");
    } catch (cause) {
      const message = `Could not download managed Node.js: ${errorMessage(cause)}`;
      failure = new ManagedNodeInstallError(message, "network", { cause });
    }
    // A cancelled download also lands in the `catch` above, as a network failure. This throws the
    // cancellation instead, and keeps the mirror from being tried.
    signal.throwIfAborted();
    log.warn("Managed Node.js install candidate failed:", url, failure);
  }
  // Only the failure of the last address gets here; those before it are in the log.
  throw failure;
}
