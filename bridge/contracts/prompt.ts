import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { refreshes } from "./scopes.ts";

/** Joiners also at the end: some keyboards type them before the letter that they join. */
export const promptSlugPattern = /^[\p{L}\p{M}\p{N}\-\u200C\u200D]*$/u;

/** The word under which a prompt is mentioned; an empty one counts as none. */
const slug = z
  .string()
  .regex(promptSlugPattern, "Slug must be letters, numbers, and hyphens only")
  .transform((text) => (text === "" ? undefined : text))
  .nullish();

const promptRecordSchema = z.object({
  id: z.number(),
  title: z.string(),
  description: z.string().nullable(),
  content: z.string(),
  slug: z.string().nullable(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
export type PromptRecord = z.infer<typeof promptRecordSchema>;

/** What a link that offers a prompt holds. */
export const promptOfferSchema = z.object({
  title: z.string(),
  description: z.string(),
  content: z.string(),
});
export type PromptOffer = z.infer<typeof promptOfferSchema>;

export const promptContracts = {
  list: defineContract({
    channel: "prompts:list",
    input: z.void(),
    output: z.array(promptRecordSchema),
  }),
  create: defineContract({
    channel: "prompts:create",
    input: z.object({
      title: z.string(),
      description: z.string().optional(),
      content: z.string(),
      slug,
    }),
    output: promptRecordSchema,
    ...refreshes("prompts"),
  }),
  /** What is absent stays as it is. */
  update: defineContract({
    channel: "prompts:update",
    input: z.object({
      id: z.number(),
      title: z.string().optional(),
      description: z.string().optional(),
      content: z.string().optional(),
      slug,
    }),
    output: z.void(),
    ...refreshes("prompts"),
  }),
  delete: defineContract({
    channel: "prompts:delete",
    input: z.number(),
    output: z.void(),
    ...refreshes("prompts"),
  }),
};
