import { z } from "zod";
import { lostDataSchema } from "#bridge/shared/data-return.ts";
import { gitRefSchema } from "#bridge/shared/git-ref.ts";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import type { WindowMachineDefinition } from "./window-machine.ts";

const id = z.int().positive();
const appId = z.int().nonnegative();
const text = z.string().min(1);

/** The look at old versions of one app; app 0 stands for no app at all. */
export interface VersionPreviewKey {
  appId: number;
}
export const versionPreviewKey = (app: number): VersionPreviewKey => ({ appId: app });

const versionPreviewInvocationRefSchema = z.strictObject({
  kind: z.literal("version-preview-operation"),
  entityKey: id,
  operationId: text,
});
export type VersionPreviewInvocationRef = z.infer<typeof versionPreviewInvocationRefSchema>;

/** What is to happen when the running operation is over. */
const versionPreviewExitIntentSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("none") }),
  z.strictObject({ type: z.literal("close") }),
  z.strictObject({ type: z.literal("switch-app"), nextAppId: id.nullable() }),
]);
export type VersionPreviewExitIntent = z.infer<typeof versionPreviewExitIntentSchema>;

const versionPreviewSessionSchema = z.strictObject({
  appId,
  /** The branch to which the preview returns. */
  originBranch: z.string().nullable(),
  targetVersionId: z.string().nullable(),
  /** Null while the branch is checked out. */
  checkedOutVersionId: z.string().nullable(),
  exitIntent: versionPreviewExitIntentSchema,
  /** Windows keep the selection to themselves. */
  selectedDiffFile: z.null(),
  isDiffVisible: z.boolean(),
});
export type VersionPreviewSession = z.infer<typeof versionPreviewSessionSchema>;

const session = versionPreviewSessionSchema;
const error = z.strictObject({ message: z.string() });

const closed = z.strictObject({ type: z.literal("closed") });
const viewingDiff = z.strictObject({ type: z.literal("viewing-diff"), session });
const browsing = z.strictObject({ type: z.literal("browsing"), session });
const previewing = z.strictObject({ type: z.literal("previewing"), session });
const recoveryRequired = z.strictObject({
  type: z.literal("recovery-required"),
  session,
  error,
});

/** The state as windows see it. */
export const versionPreviewStateSchema = z.discriminatedUnion("type", [
  closed,
  viewingDiff,
  browsing,
  z.strictObject({ type: z.enum(["resolving-origin", "checking-out", "returning"]), session }),
  previewing,
  z.strictObject({
    type: z.literal("restoring"),
    session,
    /** Where a restore goes that leaves the repository as it was. */
    fallback: z.enum(["closed", "browsing", "previewing"]),
  }),
  z.strictObject({
    type: z.literal("switching-branch"),
    appId,
    branch: z.string(),
    fallback: z.discriminatedUnion("type", [
      closed,
      viewingDiff,
      browsing,
      previewing,
      recoveryRequired,
    ]),
  }),
  recoveryRequired,
]);
export type VersionPreviewProjectedState = z.infer<typeof versionPreviewStateSchema>;

const operation = { operationId: text };
/** Takes back the files alone, and leaves the database as it is. */
const leavesData = z.boolean().optional();
/** What the user was told that he loses; nothing without it. */
const toldLoss = lostDataSchema.nullable().optional();

export const versionPreviewIntentSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("CLOSE"), ...operation }),
  z.strictObject({ type: z.literal("APP_CHANGED"), ...operation, nextAppId: id.nullable() }),
  z.strictObject({ type: z.literal("SELECT_VERSION"), ...operation, versionId: gitRefSchema }),
  z.strictObject({ type: z.literal("SWITCH_BRANCH"), ...operation, branch: gitRefSchema }),
  z.strictObject({
    type: z.literal("RESTORE"),
    ...operation,
    versionId: gitRefSchema,
    leavesData,
    toldLoss,
  }),
  z.strictObject({
    type: z.literal("RESTORE_TO_MESSAGE"),
    ...operation,
    chatId: id,
    messageId: id,
    restoreCodebase: z.boolean(),
    leavesData,
    toldLoss,
  }),
  /** Takes back the last answer of a chat. */
  z.strictObject({
    type: z.literal("UNDO"),
    ...operation,
    chatId: id,
    messageId: id,
    overwrite: z.boolean(),
    leavesData,
    toldLoss,
    /** Leaves texts that somebody else may have written while a command ran. */
    leavesDoubtful: z.boolean().optional(),
  }),
  /** Takes back the last undo of a chat. */
  z.strictObject({ type: z.literal("REDO"), ...operation, chatId: id, overwrite: z.boolean() }),
  z.strictObject({ type: z.literal("RETRY_RETURN"), ...operation }),
]);
export type VersionPreviewIntent = z.infer<typeof versionPreviewIntentSchema>;

/** How the latest operation ended. */
const versionPreviewSettlementSchema = z.strictObject({
  operationId: z.string(),
  outcome: z.enum(["succeeded", "failed"]),
  error: error.optional(),
});
export type VersionPreviewSettlement = z.infer<typeof versionPreviewSettlementSchema>;

const versionPreviewSnapshotSchema = z.strictObject({
  appId,
  revision: z.int().nonnegative(),
  state: versionPreviewStateSchema,
  activeInvocationRef: versionPreviewInvocationRefSchema.nullable(),
  lastSettlement: versionPreviewSettlementSchema.nullable(),
});
export type VersionPreviewSnapshot = z.infer<typeof versionPreviewSnapshotSchema>;

export interface VersionPreviewWindowTypes {
  key: VersionPreviewKey;
  intent: VersionPreviewIntent;
  snapshot: VersionPreviewSnapshot;
}

export const versionPreviewWindowMachine: WindowMachineDefinition<VersionPreviewWindowTypes> = {
  id: "version_preview",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ appId }),
    keyToString: (key) => String(key.appId),
    eventCodec: versionPreviewIntentSchema,
    snapshotCodec: versionPreviewSnapshotSchema,
    unavailableSnapshot: (key) => ({
      appId: key.appId,
      revision: 0,
      state: { type: "closed" },
      activeInvocationRef: null,
      lastSettlement: null,
    }),
  },
};
