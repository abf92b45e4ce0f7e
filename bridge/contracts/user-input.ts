import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { missionPendingApprovalSchema } from "./mission.ts";

const consentDecisionSchema = z.enum(["accept-once", "accept-always", "decline"]);
export type ConsentDecision = z.infer<typeof consentDecisionSchema>;

const optionsRequired = "options are required for radio and checkbox questions";

/** How many options of a question the user sees. */
export const maxOfferedOptions = 3;

/** One question that a running turn asks the user. */
export const userInputQuestionSchema = z
  .object({
    id: z.string(),
    type: z.enum(["text", "radio", "checkbox"]),
    question: z.string(),
    options: z.array(z.string()).min(1, optionsRequired).optional(),
    required: z.boolean().optional(),
    placeholder: z.string().optional(),
  })
  .refine(({ type, options }) => type === "text" || options !== undefined, {
    path: ["options"],
    message: optionsRequired,
  });
export type UserInputQuestion = z.infer<typeof userInputQuestionSchema>;

const request = {
  requestId: z.string(),
  chatId: z.number(),
  /** The call in the chat's answer that waits for it. */
  toolCallId: z.string().optional(),
  /** When the request times out, in milliseconds since the epoch. */
  deadlineAt: z.number(),
  /** Sent to the model once the turn is over. */
  followUpPrompt: z.string().optional(),
};
const toolCall = {
  toolName: z.string(),
  toolDescription: z.string().nullish(),
  inputPreview: z.string().nullish(),
};
const unclassified = z.literal("none");
const integrationProvider = z.enum(["supabase", "neon"]);

/** What a running turn needs from the user. */
export const userInputRequestSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("mcp-consent"),
    ...request,
    serverId: z.number(),
    serverName: z.string(),
    ...toolCall,
    /** "racing": a classifier may approve before the user answers. */
    classifier: z.enum(["none", "racing"]),
  }),
  z.object({
    kind: z.literal("agent-consent"),
    ...request,
    ...toolCall,
    metadata: z.unknown().optional(),
    classifier: unclassified,
  }),
  z.object({
    kind: z.literal("questionnaire"),
    ...request,
    questions: z.array(userInputQuestionSchema),
    classifier: unclassified,
  }),
  z.object({
    kind: z.literal("integration"),
    ...request,
    provider: integrationProvider.optional(),
    classifier: unclassified,
    followUpPrompt: z.string(),
  }),
  /** Answered with `mission.approveAction`, as on the mission's own page. */
  z.object({
    kind: z.literal("mission-approval"),
    ...request,
    projectId: z.number(),
    missionSlug: z.string(),
    approval: missionPendingApprovalSchema,
    classifier: unclassified,
  }),
  z.object({
    kind: z.literal("test-assertions"),
    ...request,
    appId: z.number(),
    proposalId: z.string(),
    testTitle: z.string(),
    classifier: unclassified,
  }),
]);
export type UserInputRequest = z.infer<typeof userInputRequestSchema>;

const userInputResponseSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("mcp-consent"), decision: consentDecisionSchema }),
  z.object({ kind: z.literal("agent-consent"), decision: consentDecisionSchema }),
  z.object({
    kind: z.literal("questionnaire"),
    /** By question id; null when the user dismissed the questions. */
    answers: z.record(z.string(), z.string()).nullable(),
  }),
  z.object({
    kind: z.literal("integration"),
    provider: integrationProvider.nullable(),
    completed: z.boolean(),
  }),
  z.object({
    kind: z.literal("test-assertions"),
    specPath: z.string().nullable(),
    appliedCount: z.number(),
  }),
  /** No answer of the user: the window has sent the follow-up prompt. */
  z.object({ kind: z.literal("follow-up-dispatched") }),
]);
export type UserInputResponse = z.infer<typeof userInputResponseSchema>;

const pendingUserInputRequestSchema = z.object({
  /** "armed": answered, its follow-up waits for the end of the turn; "due": send the follow-up now. */
  status: z.enum(["awaiting", "armed", "due"]),
  descriptor: userInputRequestSchema,
  deadlineAt: z.number(),
  /** Only while awaiting; "review": the classifier declined, so the user decides. */
  classifier: z.enum(["none", "racing", "review"]).optional(),
  classifierReason: z.string().optional(),
  /** Only when armed or due. */
  followUpPrompt: z.string().optional(),
});
export type PendingUserInputRequest = z.infer<typeof pendingUserInputRequestSchema>;

const userInputSettledOutcomeSchema = z.enum([
  "human",
  "classifier-approved",
  "timed-out",
  "swept",
  "superseded",
  "dispatched",
  "rejected",
]);
export type UserInputSettledOutcome = z.infer<typeof userInputSettledOutcomeSchema>;

export const userInputContracts = {
  respond: defineContract({
    channel: "user-input:respond",
    input: z.object({ requestId: z.string(), response: userInputResponseSchema }),
    output: z.void(),
  }),
  getPending: defineContract({
    channel: "user-input:get-pending",
    input: z.void(),
    output: z.array(pendingUserInputRequestSchema),
  }),
  rejectFollowUp: defineContract({
    channel: "user-input:reject-follow-up",
    input: z.object({ requestId: z.string(), reason: z.string() }),
    output: z.void(),
  }),
};

export const userInputEvents = {
  requested: defineEvent({ channel: "user-input:requested", payload: userInputRequestSchema }),
  armed: defineEvent({
    channel: "user-input:armed",
    payload: z.object({ requestId: z.string(), followUpPrompt: z.string() }),
  }),
  /** The classifier declined: the request waits for the user. */
  classified: defineEvent({
    channel: "user-input:classified",
    payload: z.object({ requestId: z.string(), reason: z.string().optional() }),
  }),
  settled: defineEvent({
    channel: "user-input:settled",
    payload: z.object({ requestId: z.string(), outcome: userInputSettledOutcomeSchema }),
  }),
  followUpDue: defineEvent({
    channel: "user-input:follow-up-due",
    payload: z.object({ requestId: z.string(), chatId: z.number(), prompt: z.string() }),
  }),
};
