import { z } from "zod";

/** Spoken by every machine; a window that speaks another version has to reload. */
export const remoteProtocolVersion = 1;

const count = z.int().nonnegative();
const identity = z.string().min(1).max(256);
// What a machine puts into an envelope is checked by its own codecs.
const encoded = z.unknown();

/** One actor of a machine that the host holds. */
export const remoteMachineAddressSchema = z.object({
  protocolVersion: count,
  machineId: z.string().min(1).max(128),
  encodedKey: encoded,
});
export type RemoteMachineAddress = z.infer<typeof remoteMachineAddressSchema>;

/** One intent of a window; a retry carries the same `messageId`. */
export const remoteDispatchEnvelopeSchema = z.object({
  ...remoteMachineAddressSchema.shape,
  expectedActorInstanceId: identity.optional(),
  messageId: identity,
  causationId: identity.optional(),
  correlationId: identity.optional(),
  expectedRevision: count.optional(),
  encodedEvent: encoded,
});
export type RemoteDispatchEnvelope = z.infer<typeof remoteDispatchEnvelopeSchema>;

/** The whole state that windows see of an actor, at one revision. */
export const remoteSnapshotEnvelopeSchema = z.object({
  ...remoteMachineAddressSchema.shape,
  actorInstanceId: identity,
  revision: count,
  encodedState: encoded,
});
export type RemoteSnapshotEnvelope = z.infer<typeof remoteSnapshotEnvelopeSchema>;

export const remoteDisposedEnvelopeSchema = z.object({
  ...remoteMachineAddressSchema.shape,
  actorInstanceId: identity,
  finalRevision: count,
});
export type RemoteDisposedEnvelope = z.infer<typeof remoteDisposedEnvelopeSchema>;

const remoteActorPositionSchema = z.object({
  actorInstanceId: identity,
  snapshotRevision: count,
  transactionSequence: count,
});
export type RemoteActorPosition = z.infer<typeof remoteActorPositionSchema>;

/** How a tracked operation ended. */
export const remoteOperationOutcomeEnvelopeSchema = z.object({
  ...remoteMachineAddressSchema.shape,
  requestId: identity,
  invocationRef: encoded,
  outcome: encoded,
  actor: remoteActorPositionSchema,
});
export type RemoteOperationOutcomeEnvelope = z.infer<typeof remoteOperationOutcomeEnvelopeSchema>;

export const remoteProtocolMismatchNoticeSchema = z.object({
  machineId: remoteMachineAddressSchema.shape.machineId,
  expectedProtocolVersion: count,
  receivedProtocolVersion: count,
});
export type RemoteProtocolMismatchNotice = z.infer<typeof remoteProtocolMismatchNoticeSchema>;

const remoteRejectionReasonSchema = z.enum([
  "unknown-machine",
  "invalid-key",
  "invalid-event",
  "unauthorized",
  "stale-actor",
  "revision-conflict",
  "host-disposing",
  "protocol-version",
]);
export type RemoteRejectionReason = z.infer<typeof remoteRejectionReasonSchema>;

const handled = {
  actorInstanceId: identity,
  revision: count,
  transactionSequence: count,
  messageId: identity,
};

/** The host's answer to a dispatch; a refusal is an answer, not an error. */
export const remoteDispatchReceiptSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("applied"), ...handled }),
  z.object({ kind: z.literal("ignored"), ...handled, reason: z.unknown() }),
  z.object({
    kind: z.literal("rejected"),
    messageId: identity,
    reason: remoteRejectionReasonSchema,
  }),
]);
export type RemoteDispatchReceipt = z.infer<typeof remoteDispatchReceiptSchema>;
