import { nameSome } from "#bridge/shared/name-some.ts";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { readRuntimeMode } from "#host/runner/servers/running-apps.ts";

export type RepositoryOutcome = "target-applied" | "unchanged";

export interface VersionOperationResult {
  repositoryOutcome: RepositoryOutcome;
  notification: { kind: "success" | "warning"; message: string } | null;
  /** What the running app needs to show the result. */
  runtimeAction: "none" | "follow" | "restart";
  /** Without them, any file may have changed. */
  changedPaths?: string[];
  /** The chat whose messages were removed. */
  affectedChatId: number | null;
  createdChatId: number | null;
  /** What the pages of the running app need to give it the entries that the former code has left. */
  codeReturn: CodeReturn | null;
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
    codeReturn: null,
  };
}

export const describeStaying = (reason: string, files: string[]) =>
  files.length > 0 ? `These files stay as they are: ${nameSome(files)} (${reason})` : null;

export const describeOfOtherUsers = (files: string[]) =>
  describeStaying("they belong to another user", files);

export function appliedResult(
  app: AppRecord,
  notification: VersionOperationResult["notification"],
): VersionOperationResult {
  // A local server reloads changed files by itself, but not a changed database address.
  const needsRestart = readRuntimeMode() === "cloud" || Boolean(app.neonProjectId);
  return {
    ...unchangedResult(notification),
    repositoryOutcome: "target-applied",
    runtimeAction: needsRestart ? "restart" : "follow",
  };
}
