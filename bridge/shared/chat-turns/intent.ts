import { z } from "zod";
import {
  chatStreamRequestSchema,
  chatTurnLimits,
  type EncodedAttachment,
  type SelectedComponent,
} from "./request.ts";
import type { ElementMark } from "#bridge/shared/preview-page/element-mark.ts";
import type { InvocationRef } from "#bridge/shared/invocation-ref.ts";
import { sha256Hex } from "#bridge/shared/sha256.ts";

const idSchema = z.string().min(1).max(chatTurnLimits.id);

/** The host component that started a turn and answers for it; windows start none of these. */
const chatTurnIntentOwnerSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("user-input-follow-up"), requestId: idSchema }),
  z.strictObject({ kind: z.literal("plan-handoff"), handoffId: idSchema }),
]);
export type ChatTurnIntentOwner = z.infer<typeof chatTurnIntentOwnerSchema>;

/** One turn of a chat; it runs at most once, however often it is delivered. */
export const chatTurnIntentSchema = chatStreamRequestSchema
  .extend({
    schemaVersion: z.literal(1),
    intentId: idSchema,
    /** Written by the host. */
    originWindowSessionId: idSchema.optional(),
    payloadHash: z.string().regex(/^[0-9a-f]{64}$/),
    owner: chatTurnIntentOwnerSchema.optional(),
  })
  .refine(({ chatId, invocationRef }) => !invocationRef || invocationRef.entityKey === chatId, {
    message: "Invocation must belong to the routed chat",
    path: ["invocationRef", "entityKey"],
  });
export type ChatTurnIntent = z.infer<typeof chatTurnIntentSchema>;

/** What the hash seals: neither the origin nor the stream of a window. */
export type ChatTurnPayload = Omit<
  ChatTurnIntent,
  "payloadHash" | "originWindowSessionId" | "streamId"
>;

// The order of these lists is part of every hash.
const payloadMembers: readonly (keyof ChatTurnPayload)[] = [
  "schemaVersion",
  "intentId",
  "chatId",
  "appId",
  "invocationRef",
  "prompt",
  "redo",
  "attachments",
  "selectedComponents",
  "requestedChatMode",
  "userInputRequestId",
  "planAcceptInNewChat",
  "includePlannerTasks",
  "owner",
  "isSpoken",
];
const invocationMembers: readonly (keyof InvocationRef)[] = ["kind", "entityKey", "operationId"];
const attachmentMembers: readonly (keyof EncodedAttachment)[] = [
  "name",
  "type",
  "data",
  "attachmentType",
];
const componentMembers: readonly (keyof SelectedComponent)[] = [
  "id",
  "name",
  "runtimeId",
  "relativePath",
  "lineNumber",
  "columnNumber",
  "mark",
  "text",
  "number",
  "count",
];
const markMembers: readonly (keyof ElementMark)[] = ["code", "index", "count"];
const ownerMembers = ["kind", "requestId", "handoffId"] as const;

/** Gives a turn the same text, whatever the order in which its records were built. */
export function canonicalChatTurnPayload(intent: ChatTurnPayload): string {
  const { invocationRef, attachments, selectedComponents, owner } = intent;
  const payload = {
    ...intent,
    invocationRef: invocationRef && inOrder(invocationRef, invocationMembers),
    attachments: attachments?.map((attachment) => inOrder(attachment, attachmentMembers)),
    selectedComponents: selectedComponents?.map(({ mark, ...item }) =>
      inOrder({ ...item, mark: mark && inOrder(mark, markMembers) }, componentMembers),
    ),
    owner: owner && inOrder(owner, ownerMembers),
  };
  return JSON.stringify(inOrder(payload, payloadMembers));
}

function inOrder(record: object, members: readonly string[]): Record<string, unknown> {
  const values = record as Record<string, unknown>;
  return Object.fromEntries(members.map((member) => [member, values[member]]));
}

/** Seals a turn: the host refuses one whose payload has another hash. */
export function hashChatTurnPayload(intent: ChatTurnPayload): Promise<string> {
  return sha256Hex(canonicalChatTurnPayload(intent));
}
