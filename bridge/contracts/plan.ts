/*
 * Declares how plans are created, read, changed and deleted, and the events that accompany a plan
 * in a chat. A plan belongs to an app and may be tied to a chat. Creating one returns only its id,
 * which the later requests take together with the `appId`.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";

/**
 * Used for the handoff only; the plan requests take plain numbers, so zero or a fraction passes
 * there but not here.
 */
const id = z.int().positive();
const planRef = z.object({ appId: z.number(), planId: z.string() });

const planRecordSchema = z.object({
  /** The name of the plan's file without its ending. */
  id: z.string(),
  appId: z.number(),
  chatId: z.number().nullable(),
  title: z.string(),
  summary: z.string().nullable(),
  /** Markdown. */
  content: z.string(),
  status: z.enum(["draft", "accepted"]),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type PlanRecord = z.infer<typeof planRecordSchema>;

/** An accepted plan goes on in the target chat. */
const planHandoffPresentationSchema = z.strictObject({
  handoffId: z.string().min(1),
  sourceChatId: id,
  targetChatId: id,
  appId: id,
});
/**
 * The strict schema refuses a payload with an unknown key, where the plain objects elsewhere drop
 * such keys.
 */
export type PlanHandoffPresentation = z.infer<typeof planHandoffPresentationSchema>;

/**
 * `updatePlan` has no `status` in its input, and an extra key is stripped, so a draft cannot be
 * marked accepted through it.
 */
export const planContracts = {
  createPlan: defineContract({
    channel: "plan:create",
    input: z.object({
      appId: z.number(),
      chatId: z.number(),
      title: z.string(),
      summary: z.string().optional(),
      content: z.string(),
    }),
    /** The new plan's id. */
    output: z.string(),
  }),
  getPlan: defineContract({ channel: "plan:get", input: planRef, output: planRecordSchema }),
  /** The chat's plan that was changed last. */
  getPlanForChat: defineContract({
    channel: "plan:get-for-chat",
    input: z.object({ appId: z.number(), chatId: z.number() }),
    output: planRecordSchema.nullable(),
  }),
  updatePlan: defineContract({
    channel: "plan:update-plan",
    input: z.object({
      appId: z.number(),
      id: z.string(),
      title: z.string().optional(),
      summary: z.string().optional(),
      content: z.string().optional(),
    }),
    output: z.void(),
  }),
  deletePlan: defineContract({ channel: "plan:delete", input: planRef, output: z.void() }),
};

/**
 * `update` carries the text as `plan`, not `content`, and has no plan id, so a listener can match
 * it only by `chatId`.
 */
export const planEvents = {
  update: defineEvent({
    channel: "plan:update",
    payload: z.object({
      chatId: z.number(),
      title: z.string(),
      summary: z.string().optional(),
      plan: z.string(),
    }),
  }),
  exit: defineEvent({
    channel: "plan:exit",
    payload: z.object({
      chatId: z.number(),
      appId: z.number(),
      /** The ids of the comments that the accepted plan holds by now. */
      commentIds: z.array(z.string()),
    }),
  }),
  handoffPresentation: defineEvent({
    channel: "plan:handoff-presentation",
    payload: planHandoffPresentationSchema,
  }),
};
