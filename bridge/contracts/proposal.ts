import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { sqlPlaceSchema } from "#bridge/shared/data-return.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

const proposalRef = z.object({ chatId: z.number(), messageId: z.number() });
const chatOf = ({ chatId }: { chatId: number }): QueryInvalidationScope[] => [
  { family: "chat", chatId },
];

/** Changes of an answer that wait for the user's approval. */
const codeProposalSchema = z.object({
  type: z.literal("code-proposal"),
  title: z.string(),
  securityRisks: z.array(
    z.object({
      type: z.enum(["warning", "danger"]),
      title: z.string(),
      description: z.string(),
    }),
  ),
  filesChanged: z.array(
    z.object({
      name: z.string(),
      path: z.string(),
      summary: z.string(),
      type: z.enum(["write", "rename", "delete"]),
      isServerFunction: z.boolean(),
    }),
  ),
  packagesAdded: z.array(z.string()),
  sqlQueries: z.array(z.object({ content: z.string(), description: z.string().optional() })),
});
export type CodeProposal = z.infer<typeof codeProposalSchema>;

/** A next step that the user can take with one click. */
const suggestedActionSchema = z.discriminatedUnion("id", [
  z.object({ id: z.literal("restart-app") }),
  z.object({ id: z.literal("summarize-in-new-chat") }),
  z.object({ id: z.literal("refactor-file"), path: z.string() }),
  z.object({ id: z.literal("write-code-properly") }),
  z.object({ id: z.literal("rebuild") }),
  z.object({ id: z.literal("restart") }),
  z.object({ id: z.literal("refresh") }),
  z.object({ id: z.literal("keep-going") }),
]);
export type SuggestedAction = z.infer<typeof suggestedActionSchema>;

const actionProposalSchema = z.object({
  type: z.literal("action-proposal"),
  actions: z.array(suggestedActionSchema),
});

const tipProposalSchema = z.object({
  type: z.literal("tip-proposal"),
  title: z.string(),
  description: z.string(),
});

const chatProposalSchema = z.discriminatedUnion("type", [
  codeProposalSchema,
  actionProposalSchema,
  tipProposalSchema,
]);
export type ChatProposal = z.infer<typeof chatProposalSchema>;

const approveProposalResultSchema = z.object({
  success: z.boolean(),
  commitHash: z.string().optional(),
  error: z.string().optional(),
  /** Changed outside the proposal and committed with it. */
  extraFiles: z.array(z.string()).optional(),
  extraFilesError: z.string().optional(),
  warningMessages: z.array(z.string()).optional(),
});

export const proposalContracts = {
  /** Null when nothing of the chat waits for approval. */
  getProposal: defineContract({
    channel: "get-proposal",
    input: z.object({ chatId: z.number() }),
    output: z.object({ proposal: chatProposalSchema, ...proposalRef.shape }).nullable(),
  }),
  /** What the user is warned of before SQL runs. */
  describeSql: defineContract({
    channel: "describe-sql",
    input: z.object({
      sql: z.string(),
      appId: z.number(),
      /** The turn that gave the answer, which may have run on another database since. */
      requestId: z.string().nullish(),
    }),
    output: z.object({
      changesSchema: z.boolean(),
      deletesData: z.boolean(),
      /** The database that it changes, where no undo takes that back. */
      lastingAt: sqlPlaceSchema.nullable(),
    }),
  }),
  approveProposal: defineContract({
    channel: "approve-proposal",
    input: proposalRef,
    output: approveProposalResultSchema,
  }),
  rejectProposal: defineContract({
    channel: "reject-proposal",
    input: proposalRef,
    output: z.void(),
    invalidates: chatOf,
    originHandles: chatOf,
  }),
};
