import { nameSome } from "#bridge/shared/name-some.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { readRuntimeMode } from "#host/runner/servers/running-apps.ts";

export type RepositoryOutcome = "target-applied" | "unchanged";

export interface VersionOperationResult {
  repositoryOutcome: RepositoryOutcome;
  notification: { kind: "success" | "warning"; message: string } | null;
  /** What the running app needs to show the result. */
  runtimeAction: "none" | "update-pages" | "reload-pages" | "restart";
  /** The chat whose messages were removed. */
  affectedChatId: number | null;
  createdChatId: number | null;
}

export function unchangedResult(
  notification: VersionOperationResult["notification"],
): VersionOperationResult {
  return {
    repositoryOutcome: "unchanged",
    notification,
    runtimeAction: "none",
    affectedChatId: null,
    createdChatId: null,
  };
}

export const describeStaying = (reason: string, files: string[]) =>
  files.length > 0 ? `These files stay as they are: ${nameSome(files)} (${reason})` : null;

const packageFile = /(^|\/)(package\.json|package-lock\.json|pnpm-lock\.yaml)$/;

/** `files` are those that the operation has changed for good: looking at a version installs nothing. */
export function appliedResult(
  app: AppRecord,
  notification: VersionOperationResult["notification"],
  files: readonly string[] = [],
): VersionOperationResult {
  // A local server reloads changed files by itself, but not a changed database address, and a start
  // installs the packages.
  const needsRestart =
    readRuntimeMode() === "cloud" ||
    Boolean(app.neonProjectId) ||
    files.some((file) => packageFile.test(file));
  return {
    ...unchangedResult(notification),
    repositoryOutcome: "target-applied",
    // A page that takes over file by file would mix two versions for seconds.
    runtimeAction: needsRestart ? "restart" : "reload-pages",
  };
}
