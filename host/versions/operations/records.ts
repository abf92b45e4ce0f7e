import { z } from "zod";
import type { AppRecord } from "#host/core/database/index.ts";
import { readRuntimeMode } from "#host/runner/servers/running-apps.ts";

const text = z.string().min(1);
const chatStep = z.enum(["chat-mutation", "completed"]);
const start = { preRestoreHead: text, preRestoreBranch: text.nullable() };

const repositoryPhase = z.strictObject({
  ...start,
  targetHead: text.nullable(),
  nextStep: z.enum([
    "preparing",
    "preserve-dirty-tree",
    "checkout-branch",
    "hard-reset",
    "soft-reset",
    "commit",
  ]),
});
export type RepositoryPhase = z.infer<typeof repositoryPhase>;

const repositoryDone = z.strictObject({
  ...start,
  targetHead: text,
  completedHead: text,
  repositoryOutcome: z.literal("target-applied"),
  nextStep: chatStep,
});
export type RepositoryDone = z.infer<typeof repositoryDone>;

/** How far a restore has come; `nextStep` names the step that is about to run. */
export const restoreRecoveryCheckpointSchema = z.union([
  repositoryPhase,
  repositoryDone,
  z.strictObject({ repositoryOutcome: z.literal("unchanged"), nextStep: chatStep }),
]);
export type RestoreRecoveryCheckpoint = z.infer<typeof restoreRecoveryCheckpointSchema>;

/** Called before each step of a restore; an error that it throws stops the restore there. */
export type ReportProgress = (record: RestoreRecoveryCheckpoint) => void;

export type RepositoryOutcome = "target-applied" | "unchanged";

export interface VersionOperationResult {
  repositoryOutcome: RepositoryOutcome;
  notification: { kind: "success" | "warning"; message: string } | null;
  runtimeAction: "none" | "restart";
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

export function appliedResult(
  app: AppRecord,
  notification: VersionOperationResult["notification"],
): VersionOperationResult {
  // A local server reloads changed files by itself, but not a changed database address.
  const needsRestart = readRuntimeMode() === "cloud" || Boolean(app.neonProjectId);
  return {
    ...unchangedResult(notification),
    repositoryOutcome: "target-applied",
    runtimeAction: needsRestart ? "restart" : "none",
  };
}
