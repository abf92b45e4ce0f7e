import { z } from "zod";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import type { WindowIntentContract, WindowMachineDefinition } from "../machines/window-machine.ts";

// A machine for tests only, small enough to see at a glance what it should do.

export interface CounterWindowTypes {
  key: { id: number };
  intent: CounterIntent;
  snapshot: CounterSnapshot;
}

const counterIntentSchema = z.discriminatedUnion("type", [
  /** Adding 0 changes nothing. */
  z.strictObject({ type: z.literal("ADD"), by: z.int() }),
  /** Starts work that adds 1 when it ends. */
  z.strictObject({ type: z.literal("WORK"), operationId: z.string().min(1) }),
]);
export type CounterIntent = z.infer<typeof counterIntentSchema>;

const counterSnapshotSchema = z.strictObject({
  count: z.int(),
  /** Work that has not ended. */
  working: z.int(),
  revision: z.int(),
});
export type CounterSnapshot = z.infer<typeof counterSnapshotSchema>;

/** By the older rules: a window may add whatever it has seen. */
export const counterWindowMachine: WindowMachineDefinition<CounterWindowTypes> = {
  id: "counter",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ id: z.int().positive() }),
    keyToString: ({ id }) => String(id),
    eventCodec: counterIntentSchema,
    snapshotCodec: counterSnapshotSchema,
    unavailableSnapshot: () => ({ count: 0, working: 0, revision: 0 }),
  },
};

/** By the rules of an intent contract: windows learn how their work ended. */
export const counterIntentContract: WindowIntentContract = {
  intents: {
    ADD: { completion: "admission-only", observedRevision: { kind: "none" } },
    WORK: { completion: "tracked-completion", observedRevision: { kind: "actor" } },
  },
  operationOutcome: {
    maxEnvelopeBytes: 1024,
    invocationRefCodec: z.strictObject({
      kind: z.literal("counter-work"),
      entityKey: z.int(),
      operationId: z.string(),
    }),
    outcomeCodec: z.strictObject({ ended: z.enum(["done", "cancelled"]) }),
  },
};

export const trackedCounterWindowMachine: WindowMachineDefinition<CounterWindowTypes> = {
  ...counterWindowMachine,
  id: "tracked_counter",
  remoteIntent: counterIntentContract,
};
