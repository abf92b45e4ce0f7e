import { z } from "zod";

/** The input of requests that only name an app. */
export const appRefSchema = z.object({ appId: z.number() });

/** The answer of requests that have nothing to tell but that they worked. */
export const okSchema = z.object({ ok: z.literal(true) });

/** What the editor has seen in the file that it saves, as the office contract `getFileVersion` names it. */
export const seenVersion = z.string().nullish();

/** Where the user finds what was replaced. */
export const keptNote = z.string().optional();

export const savedFileSchema = z.object({
  /** As `getFileVersion` returns it from now on. */
  version: z.string(),
  warning: keptNote,
});
export type SavedFile = z.infer<typeof savedFileSchema>;
