/*
 * Describes how an app's latest security review is read and how a chat for fixing some of its
 * findings is obtained. Both requests build on one finding schema, so findings taken from a review
 * fit the input of the second request.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";

/**
 * The review spreads this shape and adds `fixChatId`. Zod objects drop unknown keys when parsing,
 * so a finding handed back with that id still validates and loses it.
 */
export const securityFindingSchema = z.object({
  title: z.string(),
  level: z.enum(["critical", "high", "medium", "low"]),
  description: z.string(),
});
export type SecurityFinding = z.infer<typeof securityFindingSchema>;

/** The latest answer that reviewed an app's security. */
const securityReviewSchema = z.object({
  findings: z.array(
    z.object({
      ...securityFindingSchema.shape,
      /** The chat that already works on exactly this finding. */
      fixChatId: z.number().optional(),
    }),
  ),
  timestamp: z.string(),
  chatId: z.number(),
});
export type SecurityReview = z.infer<typeof securityReviewSchema>;

export const securityContracts = {
  getLatestSecurityReview: defineContract({
    channel: "get-latest-security-review",
    input: z.number(),
    output: securityReviewSchema,
  }),
  getOrCreateSecurityFixChat: defineContract({
    channel: "get-or-create-security-fix-chat",
    input: z.object({
      appId: z.number(),
      reviewChatId: z.number(),
      findings: z.array(securityFindingSchema).min(1),
    }),
    output: z.object({ chatId: z.number(), created: z.boolean() }),
    // Depends on the answer, not the input: a new chat makes chat lists stale, while `created:
    // false` yields an empty list and nothing is fetched again.
    invalidates: (_input, { created }) => (created ? [{ family: "chats" }] : []),
  }),
};
