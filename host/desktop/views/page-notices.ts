/*
 * Checks the JSON text of a notice against the schema that its `type` selects. What fits none
 * gives undefined, so callers must expect that.
 */
import { z } from "zod";
import type { ViewNotice } from "#bridge/shared/embedded-view.ts";
import { parseJson } from "#bridge/shared/json.ts";

/**
 * A longer title is cut, not refused: of 600 characters the first 500 remain.
 */
const longestTitle = 500;

/**
 * Fields that a schema does not name are dropped from the result.
 */
const noticeSchema: z.ZodType<ViewNotice> = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("title"),
    title: z.string().transform((title) => title.slice(0, longestTitle)),
  }),
  z.object({ type: z.literal("cursor"), cursor: z.string().regex(/^[a-z-]+$/) }),
  z.object({ type: z.literal("copy"), text: z.string() }),
  z.object({
    type: z.literal("dropdown"),
    rect: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }),
    press: z.object({ x: z.number(), y: z.number() }).optional(),
    options: z.array(z.object({ label: z.string(), disabled: z.boolean(), hidden: z.boolean() })),
    selectedIndex: z.int(),
  }),
]);

/** Reads what comes from the process of a visited page and goes on to one of our windows. */
export function parseViewNotice(payload: string): ViewNotice | undefined {
  return noticeSchema.safeParse(parseJson(payload)).data;
}
