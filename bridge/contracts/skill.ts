/*
 * Describes the requests that list, read, create, change and delete skills. A skill is addressed
 * by its name, as the record has no other id. The three requests that change something share one
 * invalidation function.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

/**
 * Guards what is written, not what is read back. In an update, leaving a field out is valid but ""
 * is rejected, so no field can be emptied.
 */
const text = z.string().min(1);

/** Instructions that the agent can load by their name. */
const skillSchema = z.object({
  name: z.string(),
  description: z.string(),
  /** Markdown. */
  instructions: z.string(),
  updatedAt: z.date(),
});
export type Skill = z.infer<typeof skillSchema>;

/**
 * Covers the whole family, not one skill: renaming "a" to "b" affects the list and lookups under
 * both names.
 */
const invalidates = (): QueryInvalidationScope[] => [{ family: "skills" }];

export const skillContracts = {
  listSkills: defineContract({
    channel: "list-skills",
    input: z.void(),
    output: z.object({ skills: z.array(skillSchema) }),
  }),
  getSkillsDir: defineContract({
    channel: "get-skills-dir",
    input: z.void(),
    output: z.string(),
  }),
  getSkill: defineContract({ channel: "get-skill", input: z.string(), output: skillSchema }),
  createSkill: defineContract({
    channel: "create-skill",
    input: z.object({ name: text, description: text, instructions: text }),
    output: skillSchema,
    invalidates,
  }),
  /** What is absent stays as it is. */
  updateSkill: defineContract({
    channel: "update-skill",
    input: z.object({
      name: text,
      newName: text.optional(),
      description: text.optional(),
      instructions: text.optional(),
    }),
    output: skillSchema,
    invalidates,
  }),
  deleteSkill: defineContract({
    channel: "delete-skill",
    input: z.string(),
    output: z.void(),
    invalidates,
  }),
};
