/*
 * Declares the channels for following and driving a machine by its address. A subscription is
 * answered with a snapshot, and later snapshots arrive as events until the same kind of address is
 * passed to unsubscribe. A dispatch is answered with a receipt only; the outcome of an operation
 * has an event of its own.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import {
  remoteDispatchEnvelopeSchema,
  remoteDispatchReceiptSchema,
  remoteDisposedEnvelopeSchema,
  remoteMachineAddressSchema,
  remoteOperationOutcomeEnvelopeSchema,
  remoteProtocolMismatchNoticeSchema,
  remoteSnapshotEnvelopeSchema,
} from "#bridge/shared/remote-protocol/records.ts";

/**
 * `subscribe` answers with the same envelope schema that the `snapshot` event carries, so a client
 * can put the first state and later ones through the same code.
 */
export const distributedMachineContracts = {
  subscribe: defineContract({
    channel: "distributed-machine:subscribe",
    input: remoteMachineAddressSchema,
    output: remoteSnapshotEnvelopeSchema,
  }),
  dispatch: defineContract({
    channel: "distributed-machine:dispatch",
    input: remoteDispatchEnvelopeSchema,
    output: remoteDispatchReceiptSchema,
  }),
  unsubscribe: defineContract({
    channel: "distributed-machine:unsubscribe",
    input: remoteMachineAddressSchema,
    output: z.void(),
  }),
};

/**
 * Disposal and a protocol mismatch have channels of their own, so a listener for snapshots alone
 * hears of neither.
 */
export const distributedMachineEvents = {
  snapshot: defineEvent({
    channel: "distributed-machine:snapshot",
    payload: remoteSnapshotEnvelopeSchema,
  }),
  disposed: defineEvent({
    channel: "distributed-machine:disposed",
    payload: remoteDisposedEnvelopeSchema,
  }),
  operationOutcome: defineEvent({
    channel: "distributed-machine:operation-outcome",
    payload: remoteOperationOutcomeEnvelopeSchema,
  }),
  protocolMismatch: defineEvent({
    channel: "distributed-machine:protocol-mismatch",
    payload: remoteProtocolMismatchNoticeSchema,
  }),
};
