/*
 * Declares how an app's context globs are read and set. Reading answers with three lists, in which
 * each glob carries its file and token counts; setting takes the bare globs, so counts are not
 * part of what a caller sends. Setting also spreads in what `refreshes` returns for the context
 * paths and the token count.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";
import { refreshes } from "./scopes.ts";

/**
 * The stats schema spreads this shape, so a field added here appears in both the stored globs and
 * the counted ones.
 */
const contextPathEntrySchema = z.object({ globPath: z.string() });
export type ContextPathEntry = z.infer<typeof contextPathEntrySchema>;

/** A glob with what it matches now. */
const contextPathStatsSchema = z.object({
  ...contextPathEntrySchema.shape,
  files: z.number(),
  tokens: z.number(),
});

/** Which files of an app the model is shown. */
export const appChatContextSchema = z.object({
  contextPaths: z.array(contextPathEntrySchema),
  smartContextAutoIncludes: z.array(contextPathEntrySchema),
  excludePaths: z.array(contextPathEntrySchema).optional(),
});
export type AppChatContext = z.infer<typeof appChatContextSchema>;

/**
 * `excludePaths` may be left out when setting, but the answer of `getContextPaths` requires it:
 * with nothing excluded, a handler has to return an empty array, not undefined.
 */
export const contextContracts = {
  getContextPaths: defineContract({
    channel: "get-context-paths",
    input: appRefSchema,
    output: z.object({
      contextPaths: z.array(contextPathStatsSchema),
      smartContextAutoIncludes: z.array(contextPathStatsSchema),
      excludePaths: z.array(contextPathStatsSchema),
    }),
  }),
  setContextPaths: defineContract({
    channel: "set-context-paths",
    input: z.object({ appId: z.number(), chatContext: appChatContextSchema }),
    output: z.void(),
    ...refreshes("context-paths", "token-count"),
  }),
};
