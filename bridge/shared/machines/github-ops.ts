import { z } from "zod";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import type { WindowMachineDefinition } from "./window-machine.ts";

const id = z.int().positive();
const text = z.string().min(1);
const name = z.string();

/** The git and GitHub operations of one app; app 0 stands for no app at all. */
export interface GitHubOpsKey {
  appId: number;
}
export const gitHubOpsActorKey = (appId: number): GitHubOpsKey => ({ appId });

const gitHubOpInvocationRefSchema = z.strictObject({
  kind: z.literal("github-operation"),
  entityKey: id,
  operationId: text,
});
export type GitHubOpInvocationRef = z.infer<typeof gitHubOpInvocationRefSchema>;

const plainOpTypes = [
  "pull",
  "fetch",
  "rebase",
  "rebase-continue",
  "rebase-abort",
  "merge-abort",
  "disconnect",
] as const;
const branchOpTypes = ["merge", "switch", "delete-branch"] as const;

export const gitHubOpSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("push"),
    mode: z.enum(["normal", "force", "lease"]),
    /** With force or lease: the newest commit on GitHub that the user knows of. */
    replaces: z.string().optional(),
    /** The newest version of which the user has seen what a push would publish. */
    seen: z.string().optional(),
  }),
  z.strictObject({ type: z.enum(plainOpTypes) }),
  z.strictObject({ type: z.enum(branchOpTypes), branch: name }),
  z.strictObject({
    type: z.literal("create-branch"),
    name,
    from: name.optional(),
    thenSwitch: z.boolean(),
  }),
  z.strictObject({ type: z.literal("rename-branch"), oldBranch: name, newBranch: name }),
  z.discriminatedUnion("mode", [
    z.strictObject({
      type: z.literal("connect-repo"),
      mode: z.literal("create"),
      org: name,
      repo: name,
      branch: name.optional(),
      thenAutoPush: z.boolean(),
    }),
    z.strictObject({
      type: z.literal("connect-repo"),
      mode: z.literal("existing"),
      owner: name,
      repo: name,
      branch: name,
      thenAutoPush: z.boolean(),
    }),
  ]),
]);
export type GitHubOp = z.infer<typeof gitHubOpSchema>;

const gitHubOpsBannerSchema = z.strictObject({
  kind: z.enum(["success", "error", "info"]),
  /** Set when the operation has failed, or waits for an answer of the user. */
  code: z.string().optional(),
  completedOperation: z
    .enum([
      "push",
      ...plainOpTypes,
      ...branchOpTypes,
      "create-branch",
      "rename-branch",
      "connect-repo",
    ])
    .optional(),
  message: z.string(),
});
export type GitHubOpsBanner = z.infer<typeof gitHubOpsBannerSchema>;

const conflictNameMessage = "Conflict names must be repository-relative paths";

/** The path of a file with conflicts; it can't lead out of the repository. */
export const conflictNameSchema = z
  .string()
  .min(1, conflictNameMessage)
  .refine(
    (path) => !/^(?:[\\/]|[a-z]:[\\/])/i.test(path) && !path.split(/[\\/]/).includes(".."),
    conflictNameMessage,
  );

/** What led into the conflicts; "reconcile" stands for conflicts that were found. */
const gitHubOpsOriginSchema = z.union([
  gitHubOpSchema,
  z.strictObject({ type: z.literal("reconcile") }),
]);
export type GitHubOpsOrigin = z.infer<typeof gitHubOpsOriginSchema>;

const files = z.array(conflictNameSchema);

/** Where the user comes back to from a switch that was blocked. */
const gitHubOpsResumeTargetSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("conflicted"), files, origin: gitHubOpsOriginSchema }),
  z.strictObject({ type: z.literal("rebase-paused") }),
]);
export type GitHubOpsResumeTarget = z.infer<typeof gitHubOpsResumeTargetSchema>;

const banner = gitHubOpsBannerSchema.nullable();

export const gitHubOpsStateSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("idle"), banner }),
  z.strictObject({
    type: z.literal("running"),
    banner,
    op: gitHubOpSchema,
    /** Follows when `op` has succeeded. */
    next: gitHubOpSchema.optional(),
    /** What the user should know about an operation before it, besides its success. */
    note: z.string().optional(),
    awaitingConflicts: z.boolean().optional(),
    blockedSwitchResume: gitHubOpsResumeTargetSchema.optional(),
  }),
  z.strictObject({
    type: z.literal("conflicted"),
    banner,
    files,
    origin: gitHubOpsOriginSchema,
    resolution: z
      .enum(["resolving", "checking", "verification-failed", "ready-to-sync"])
      .optional(),
    resolutionChatId: id.optional(),
    verificationAttempt: id.optional(),
    verificationError: z.string().max(1000).optional(),
  }),
  z.strictObject({ type: z.literal("rebase-paused"), banner }),
  z.strictObject({
    type: z.literal("switch-blocked"),
    banner,
    /** The branch to switch to. */
    target: name,
    blockingOp: z.enum(["merge", "rebase"]),
    hasConflicts: z.boolean(),
    resume: gitHubOpsResumeTargetSchema.optional(),
  }),
]);
export type GitHubOpsState = z.infer<typeof gitHubOpsStateSchema>;

const gitHubOpsIntentSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("OP_REQUESTED"),
    op: gitHubOpSchema,
    operationId: text,
    /** The operation that an abort is meant for. */
    activeInvocationRef: gitHubOpInvocationRefSchema.optional(),
  }),
  z.strictObject({ type: z.literal("ABORT_AND_SWITCH_CONFIRMED"), operationId: text }),
  z.strictObject({ type: z.literal("BLOCKED_DISMISSED") }),
  z.strictObject({ type: z.literal("RESOLVE_WITH_AI_STARTED"), claimId: text }),
  z.strictObject({ type: z.literal("BANNER_DISMISSED") }),
  z.strictObject({ type: z.literal("RECONCILE_REQUESTED") }),
  z.strictObject({ type: z.literal("RETRY_CONFLICT_VERIFICATION") }),
  z.strictObject({ type: z.literal("CONFLICT_RESOLUTION_STARTED"), claimId: text, chatId: id }),
  z.strictObject({ type: z.literal("CONFLICT_RESOLUTION_FINISHED"), chatId: id }),
  z.strictObject({ type: z.literal("CONFLICT_RESOLUTION_CANCELLED"), claimId: text }),
]);
export type GitHubOpsIntent = z.infer<typeof gitHubOpsIntentSchema>;

const needsCurrentRevision: ReadonlySet<GitHubOpsIntent["type"]> = new Set([
  "OP_REQUESTED",
  "ABORT_AND_SWITCH_CONFIRMED",
  "BLOCKED_DISMISSED",
  "RESOLVE_WITH_AI_STARTED",
]);

/** Whether the window must have seen the present state; a fetch changes nothing of it. */
export function gitHubOpsRejectsStale(intent: GitHubOpsIntent): boolean {
  const isFetch = intent.type === "OP_REQUESTED" && intent.op.type === "fetch";
  return needsCurrentRevision.has(intent.type) && !isFetch;
}

const gitHubOpsSnapshotSchema = z.strictObject({
  appId: z.int().nonnegative(),
  revision: z.int().nonnegative(),
  state: gitHubOpsStateSchema,
  activeInvocationRef: gitHubOpInvocationRefSchema.nullable(),
  /** One window is about to hand the conflicts to a chat. */
  conflictResolutionClaimed: z.boolean(),
});
export type GitHubOpsSnapshot = z.infer<typeof gitHubOpsSnapshotSchema>;

export interface GitHubOpsWindowTypes {
  key: GitHubOpsKey;
  intent: GitHubOpsIntent;
  snapshot: GitHubOpsSnapshot;
}

export const gitHubOpsWindowMachine: WindowMachineDefinition<GitHubOpsWindowTypes> = {
  id: "github_ops",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ appId: z.int().nonnegative() }),
    keyToString: ({ appId }) => String(appId),
    eventCodec: gitHubOpsIntentSchema,
    snapshotCodec: gitHubOpsSnapshotSchema,
    unavailableSnapshot: ({ appId }) => ({
      appId,
      revision: 0,
      state: { type: "idle", banner: null },
      activeInvocationRef: null,
      conflictResolutionClaimed: false,
    }),
  },
};

export function isRebaseOperation(type: GitHubOpsOrigin["type"]): boolean {
  return type === "rebase" || type === "rebase-continue" || type === "rebase-abort";
}

export function isAbortOperation(type: GitHubOpsOrigin["type"]): boolean {
  return type === "merge-abort" || type === "rebase-abort";
}

/** The operation that resumes a sync after its conflicts are resolved; null if it was no sync. */
export function syncContinuationOf(origin: GitHubOpsOrigin): GitHubOp | null {
  if (origin.type === "push") return origin;
  const isRebase = origin.type === "rebase" || origin.type === "rebase-continue";
  return isRebase ? { type: "rebase-continue" } : null;
}
