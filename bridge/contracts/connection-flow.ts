import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";

export const connectionFlowProviderSchema = z.enum(["github", "supabase", "neon"]);
export type ConnectionFlowProvider = z.infer<typeof connectionFlowProviderSchema>;

/** Names one attempt to connect an account. */
const connectionFlowInvocationRefSchema = z.strictObject({
  kind: z.literal("connection-flow"),
  entityKey: connectionFlowProviderSchema,
  operationId: z.string().min(1),
});
export type ConnectionFlowInvocationRef = z.infer<typeof connectionFlowInvocationRefSchema>;

const connectionFlowFailureReasonSchema = z.enum([
  "user_cancelled",
  "timeout",
  "token_invalid",
  "network",
]);
export type ConnectionFlowFailureReason = z.infer<typeof connectionFlowFailureReasonSchema>;

/** Grows by one with every change of a provider's state. */
const revision = z.int().nonnegative();
const flow = <const S extends string>(status: S) =>
  z.object({
    status: z.literal(status),
    revision,
    invocationRef: connectionFlowInvocationRefSchema,
    provider: connectionFlowProviderSchema,
  });

/** How far the attempt to connect one provider's account has come. */
const connectionFlowStateSchema = z.discriminatedUnion("status", [
  z.object({ status: z.literal("disconnected"), revision }),
  flow("starting"),
  flow("awaiting-return").extend({
    /** What the user types at `verificationUri`. */
    userCode: z.string().optional(),
    verificationUri: z.string().optional(),
  }),
  flow("exchanging-token"),
  flow("connected"),
  flow("failed").extend({
    reason: connectionFlowFailureReasonSchema,
    message: z.string().optional(),
  }),
  flow("cancelled"),
]);
export type ConnectionFlowState = z.infer<typeof connectionFlowStateSchema>;

const connectionFlowSnapshotSchema = z.object({
  github: connectionFlowStateSchema,
  supabase: connectionFlowStateSchema,
  neon: connectionFlowStateSchema,
});
export type ConnectionFlowSnapshot = z.infer<typeof connectionFlowSnapshotSchema>;

const disconnected = { status: "disconnected", revision: 0 } as const;
export const initialConnectionFlows: ConnectionFlowSnapshot = {
  github: disconnected,
  supabase: disconnected,
  neon: disconnected,
};

export function isConnectionFlowActive({ status }: ConnectionFlowState): boolean {
  return status === "starting" || status === "awaiting-return" || status === "exchanging-token";
}

export const connectionFlowContracts = {
  /** Returns the flow under way, with `started` false, when there is one. */
  start: defineContract({
    channel: "connection-flow:start",
    input: z.object({
      provider: connectionFlowProviderSchema,
      appId: z.number().nullish(),
      expectedRevision: revision,
    }),
    output: z.object({
      invocationRef: connectionFlowInvocationRefSchema,
      started: z.boolean(),
      state: connectionFlowStateSchema,
    }),
  }),
  cancel: defineContract({
    channel: "connection-flow:cancel",
    input: z.object({
      provider: connectionFlowProviderSchema,
      invocationRef: connectionFlowInvocationRefSchema,
    }),
    output: z.void(),
  }),
  /** The outcome has been shown: the provider returns to "disconnected". */
  acknowledge: defineContract({
    channel: "connection-flow:acknowledge",
    input: z.object({
      provider: connectionFlowProviderSchema,
      invocationRef: connectionFlowInvocationRefSchema,
      expectedRevision: revision,
    }),
    output: z.void(),
  }),
  getStates: defineContract({
    channel: "connection-flow:get-states",
    input: z.void(),
    output: connectionFlowSnapshotSchema,
  }),
  /** The pages that a window opens for a sign-in; null when the installation has no OAuth relay. */
  getSignInPages: defineContract({
    channel: "connection-flow:get-sign-in-pages",
    input: z.void(),
    output: z.object({ supabase: z.string().nullable(), neon: z.string().nullable() }),
  }),
};

export const connectionFlowEvents = {
  stateChanged: defineEvent({
    channel: "connection-flow:state-changed",
    payload: z.object({
      provider: connectionFlowProviderSchema,
      state: connectionFlowStateSchema,
    }),
  }),
  /** Tokens arrived and were stored although no flow was waiting for them. */
  unsolicitedReturn: defineEvent({
    channel: "connection-flow:unsolicited-return",
    payload: z.object({ provider: connectionFlowProviderSchema }),
  }),
};
