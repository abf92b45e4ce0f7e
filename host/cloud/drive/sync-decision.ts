import type { DriveSyncResult } from "#bridge/contracts/google-drive.ts";
import { isDotenvName } from "#host/base/secret-files.ts";
import type { DriveVersion } from "./client.ts";
import type { SyncEntry } from "./sync-index.ts";

export interface FileState {
  localMtimeMs: number | undefined;
  remote: DriveVersion | undefined;
  entry: SyncEntry | undefined;
}

export type SyncAction =
  | "none"
  | "upload"
  | "download"
  | "keep-both"
  | "delete-local"
  | "delete-remote";

/** A change always wins over a deletion. When both sides changed, both versions are kept. */
export function decideSync({ localMtimeMs, remote, entry }: FileState): {
  action: SyncAction;
  counts: (keyof DriveSyncResult)[];
} {
  const isLocal = localMtimeMs !== undefined;
  const localChanged = isLocal && localMtimeMs !== entry?.localMtimeMs;
  const remoteChanged = remote !== undefined && remote.modifiedTime !== entry?.driveModifiedTime;

  if (localChanged && remoteChanged)
    return { action: "keep-both", counts: entry ? ["uploaded", "conflicts"] : ["conflicts"] };
  if (localChanged) return { action: "upload", counts: ["uploaded"] };
  if (remoteChanged)
    return {
      action: "download",
      counts: entry && !isLocal ? ["downloaded", "conflicts"] : ["downloaded"],
    };
  if (isLocal && !remote) return { action: "delete-local", counts: ["deletedLocal"] };
  if (remote && !isLocal) return { action: "delete-remote", counts: ["deletedRemote"] };
  return { action: "none", counts: [] };
}

const skippedNames = new Set(["node_modules", ".git", "git~1", ".next"]);

/**
 * Leaves out packages and secrets. Holds for names from Drive too: git runs the commands that a
 * ".git/config" names.
 */
export function isDriveSyncablePath(path: string): boolean {
  // As macOS and Windows compare names.
  const segments = path
    .toLowerCase()
    .split(/[/\\]/)
    .map((name) => name.replace(/[. ]*(:.*)?$/s, ""));
  return (
    segments[0] !== ".velkrinstudio" &&
    !segments.some((name) => skippedNames.has(name) || isDotenvName(name))
  );
}
