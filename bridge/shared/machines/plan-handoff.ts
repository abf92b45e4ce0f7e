/*
 * Describes how a window hands an accepted plan to the host and follows its progress. The window
 * sends an ACCEPT intent that wraps the request, and reads back snapshots whose phase tells how
 * far the hand-off has come. The id of the source chat links key, request and snapshot. The
 * schemas are strict, so a field they don't name makes the record fail, and the types are inferred
 * from them.
 */
import { z } from "zod";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import { sha256Hex } from "../sha256.ts";
import type { WindowMachineDefinition } from "./window-machine.ts";

const id = z.int().positive();
const text = z.string().min(1);

/** The plan of one chat on its way to the turn that carries it out. */
export interface PlanHandoffKey {
  sourceChatId: number;
}
export const planHandoffActorKey = (sourceChatId: number): PlanHandoffKey => ({ sourceChatId });

/** A plan that the user has accepted. */
const planHandoffRequestSchema = z.strictObject({
  schemaVersion: z.literal(1),
  handoffId: text.max(256),
  sourceChatId: id,
  appId: id,
  acceptInNewChat: z.boolean(),
  planId: text,
  /** Equals the hash. */
  planVersion: text,
  planHash: text,
  plan: z.strictObject({
    title: z.string(),
    summary: z.string().optional(),
    content: z.string(),
  }),
  /** Written by the host. */
  originWindowSessionId: text.optional(),
});
export type PlanHandoffRequest = z.infer<typeof planHandoffRequestSchema>;

/** Seals a plan: the host refuses a hand-off whose plan has another hash. */
export function hashPlan({ title, summary, content }: PlanHandoffRequest["plan"]): Promise<string> {
  // The object is built anew because JSON.stringify writes fields in their order here, whatever
  // order the caller's plan has. Another order would change the hash of the same plan. An
  // undefined summary drops out of the text, while an empty one is written, so the two give
  // different hashes.
  return sha256Hex(JSON.stringify({ title, summary, content }));
}

const planHandoffIntentSchema = z.strictObject({
  type: z.literal("ACCEPT"),
  intent: planHandoffRequestSchema,
});
export type PlanHandoffIntent = z.infer<typeof planHandoffIntentSchema>;

const planHandoffSnapshotSchema = z.strictObject({
  schemaVersion: z.literal(1),
  sourceChatId: id,
  revision: z.int().nonnegative(),
  handoffId: z.string().nullable(),
  targetChatId: id.nullable(),
  planId: z.string().nullable(),
  /** Which of the chat's plans the phase is about. */
  planHash: z.string().nullable(),
  phase: z.enum([
    "idle",
    "accepted",
    "persisting",
    "preparing-chat",
    "awaiting-stream-idle",
    "submitting",
    "started",
    "failed",
    "cancelled",
  ]),
  failure: z.string().nullable(),
});
export type PlanHandoffSnapshot = z.infer<typeof planHandoffSnapshotSchema>;

export interface PlanHandoffWindowTypes {
  key: PlanHandoffKey;
  intent: PlanHandoffIntent;
  snapshot: PlanHandoffSnapshot;
}

export const planHandoffWindowMachine: WindowMachineDefinition<PlanHandoffWindowTypes> = {
  id: "plan_handoff",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ sourceChatId: id }),
    keyToString: ({ sourceChatId }) => String(sourceChatId),
    eventCodec: planHandoffIntentSchema,
    snapshotCodec: planHandoffSnapshotSchema,
    // Fields without a value are null, not left out, since the schema makes them nullable but not
    // optional.
    unavailableSnapshot: ({ sourceChatId }) => ({
      schemaVersion: 1,
      sourceChatId,
      revision: 0,
      handoffId: null,
      targetChatId: null,
      planId: null,
      planHash: null,
      phase: "idle",
      failure: null,
    }),
  },
};
