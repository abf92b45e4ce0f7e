import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { dataReturnSchema, sqlPlaceSchema } from "#bridge/shared/data-return.ts";
import { gitRefSchema } from "#bridge/shared/git-ref.ts";
import { codeReturnSchema } from "#bridge/shared/preview-page/messages.ts";
import { appRefSchema } from "./common.ts";
import { versionsOf } from "./scopes.ts";

const entityId = z.int().positive();

const commitIdSchema = z.string().regex(/^[0-9a-f]{4,64}$/i, "versionId must be a hex commit SHA");
const fullCommitIdSchema = z
  .string()
  .regex(/^[0-9a-f]{40,64}$/i, "versionId must be a full hex commit SHA");

/** A commit of an app, with what the user noted on it. */
const versionRecordSchema = z.object({
  oid: z.string(),
  message: z.string(),
  /** Seconds since the epoch. */
  timestamp: z.number(),
  /** The moment of the app's database that belongs to the commit. */
  dbTimestamp: z.string().nullish(),
  isFavorite: z.boolean(),
  note: z.string().nullable(),
});
export type VersionRecord = z.infer<typeof versionRecordSchema>;

const versionChangeSchema = z.object({
  path: z.string(),
  type: z.enum(["added", "modified", "deleted"]),
  oldContent: z.string(),
  newContent: z.string(),
});
export type VersionChange = z.infer<typeof versionChangeSchema>;

const versionMetadataSchema = z.object({
  oid: z.string(),
  isFavorite: z.boolean(),
  note: z.string().nullable(),
});
export type VersionMetadata = z.infer<typeof versionMetadataSchema>;

/** How a window stops showing an app's versions. */
const versionPreviewExitSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("close") }),
  z.object({ type: z.literal("switch-app"), nextAppId: entityId.nullable() }),
]);
export type VersionPreviewExit = z.infer<typeof versionPreviewExitSchema>;

const versionPreviewResultSchema = z.strictObject({
  operationId: z.string(),
  appId: entityId,
  notification: z
    .object({ kind: z.enum(["success", "warning", "error"]), message: z.string() })
    .nullable(),
  /** A chat whose messages the operation changed. */
  affectedChatId: entityId.nullable(),
  createdChatId: entityId.nullable(),
});
export type VersionPreviewResult = z.infer<typeof versionPreviewResultSchema>;

export const versionContracts = {
  acquirePreviewWindowInterest: defineContract({
    channel: "version-preview:acquire-window-interest",
    input: z.strictObject({ appId: entityId }),
    output: z.strictObject({ acquired: z.boolean() }),
  }),
  restorePreviewWindowInterest: defineContract({
    channel: "version-preview:restore-window-interest",
    input: z.strictObject({ appId: entityId }),
    output: z.strictObject({ acquired: z.boolean() }),
  }),
  releasePreviewWindowInterest: defineContract({
    channel: "version-preview:release-window-interest",
    input: z.strictObject({
      appId: entityId,
      operationId: z.string().min(1),
      exit: versionPreviewExitSchema,
    }),
    output: z.strictObject({ cleanupStarted: z.boolean() }),
  }),
  listVersions: defineContract({
    channel: "list-versions",
    input: z.object({ appId: z.number(), ref: gitRefSchema.optional() }),
    output: z.array(versionRecordSchema),
  }),
  getVersionChanges: defineContract({
    channel: "get-version-changes",
    input: z.object({
      appId: z.number(),
      versionId: commitIdSchema,
      /** Leaves out what others than this turn have changed. */
      requestId: z
        .string()
        .regex(/^[\w-]+$/)
        .nullish(),
    }),
    output: z.array(versionChangeSchema),
  }),
  setVersionFavorite: defineContract({
    channel: "set-version-favorite",
    input: z.object({
      appId: z.number(),
      versionId: fullCommitIdSchema,
      isFavorite: z.boolean(),
    }),
    output: versionMetadataSchema,
    invalidates: versionsOf,
  }),
  setVersionNote: defineContract({
    channel: "set-version-note",
    input: z.object({
      appId: z.number(),
      versionId: fullCommitIdSchema,
      note: z.string().max(10_000).nullable(),
    }),
    output: versionMetadataSchema,
    invalidates: versionsOf,
  }),
  /** The turn of a chat that a redo brings back. */
  getUndoneTurn: defineContract({
    channel: "get-undone-turn",
    input: z.object({ chatId: entityId }),
    output: z
      .object({
        firstMessageId: z.number(),
        /** The undo was interrupted, or failed there: the database still has the turn's changes. */
        isDatabaseBehind: z.boolean(),
        /** Databases that still have them since no undo can take them back there. */
        staying: z.array(sqlPlaceSchema),
      })
      .nullable(),
  }),
  /**
   * What an undo of the answer, or without one a redo, would replace. Null when it is not known what
   * the answer has changed.
   */
  findLaterChanges: defineContract({
    channel: "find-later-changes",
    input: z.object({ appId: entityId, chatId: entityId, messageId: entityId.optional() }),
    output: z
      .object({
        /** With later changes in the same places. */
        files: z.array(z.string()),
        /** What somebody else may have saved while a command of the answer ran, or where entries of the app are missing. */
        doubtful: z.array(z.string()),
        data: dataReturnSchema,
      })
      .nullable(),
  }),
  /** What becomes of the data when a version is restored, or the code before a message. */
  describeRestoredData: defineContract({
    channel: "describe-restored-data",
    input: z.object({
      appId: entityId,
      to: z.union([
        z.object({ versionId: gitRefSchema }),
        z.object({ chatId: entityId, messageId: entityId }),
      ]),
      /** The branch that was left to look at a version. */
      branch: gitRefSchema.nullable(),
    }),
    output: dataReturnSchema,
  }),
  getCurrentBranch: defineContract({
    channel: "get-current-branch",
    input: appRefSchema,
    output: z.object({
      branch: z.string(),
      /** Whether the user can go to "main" from there: projects of others may have none. */
      hasMain: z.boolean(),
      /** There are branches, but none is checked out. */
      isDetached: z.boolean().optional(),
    }),
  }),
};

export const versionPreviewEvents = {
  previewResult: defineEvent({
    channel: "version-preview:result",
    payload: versionPreviewResultSchema,
  }),
  /** For the pages of the app, which any window may show. */
  codeReturned: defineEvent({
    channel: "version:code-returned",
    payload: z.object({ appId: entityId, codeReturn: codeReturnSchema }),
  }),
};
