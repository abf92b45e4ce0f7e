import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";

/** Why a statement may lose data. */
const migrationWarningReasonSchema = z.enum([
  "drop_table",
  "drop_column",
  "alter_column_type",
  "truncate",
  "drop_schema",
  "schema_hazard",
]);
export type MigrationWarningReason = z.infer<typeof migrationWarningReasonSchema>;

const destructiveStatementSchema = z.object({
  /** Position in the preview's statements, from 0. */
  index: z.number(),
  reason: migrationWarningReasonSchema,
});
export type DestructiveStatement = z.infer<typeof destructiveStatementSchema>;

/** What happens to the rows of production. An object is named as in `"price" of "products"`. */
const rowEffectSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("drops"),
    object: z.string(),
    /** The rows that hold something in the dropped object. */
    rows: z.number(),
  }),
  z.object({
    kind: z.literal("converts"),
    object: z.string(),
    /** False if nobody has said how development has converted its values. */
    isKnown: z.boolean(),
    examples: z.array(z.tuple([z.string().nullable(), z.string().nullable()])),
  }),
]);
export type RowEffect = z.infer<typeof rowEffectSchema>;

/** What would make the production database match the development one. */
const migrationPreviewSchema = z.object({
  /** Names the plan when it is applied. */
  migrationId: z.uuid(),
  statements: z.array(z.string()),
  /** So many of them are committed before the others run, and stay if those fail. */
  committedFirst: z.number(),
  /** What the statements leave as it is, and the user may have to do. */
  notes: z.array(z.string()),
  effects: z.array(rowEffectSchema),
  /** The statements need the users of Neon Auth, which production does not have yet. */
  activatesSignIn: z.boolean(),
  /** The published app may fail at once, until it is published again. */
  outdatesPublishedApp: z.boolean(),
  hasDataLoss: z.boolean(),
  warningReasons: z.array(migrationWarningReasonSchema),
  destructiveStatements: z.array(destructiveStatementSchema),
});
export type MigrationPreview = z.infer<typeof migrationPreviewSchema>;

export const migrationContracts = {
  migrate: defineContract({
    channel: "migration:migrate",
    input: z.object({ appId: z.number(), migrationId: z.uuid() }),
    output: z.object({
      success: z.boolean(),
      /** There was nothing to apply. */
      noChanges: z.boolean().optional(),
      /** Development or production has changed since the preview, so that they differ again. */
      isBehind: z.boolean().optional(),
      /** Those of the preview's notes that tell what to run in production now. */
      notes: z.array(z.string()).optional(),
    }),
  }),
  preview: defineContract({
    channel: "migration:preview",
    input: appRefSchema,
    output: migrationPreviewSchema,
  }),
};
