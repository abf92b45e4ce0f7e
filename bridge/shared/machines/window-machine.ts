import type { z } from "zod";

/** The records that one machine exchanges with windows. */
export interface WindowMachineTypes {
  key: unknown;
  intent: unknown;
  snapshot: unknown;
}

/** What host and windows both know of a machine that the host runs. */
export interface WindowMachineDefinition<T extends WindowMachineTypes = WindowMachineTypes> {
  id: string;
  remote: RemoteCodecs<T>;
  /** Machines without it take intents by the older rules of `RemoteMachineConfig`. */
  remoteIntent?: WindowIntentContract;
}

export interface RemoteCodecs<T extends WindowMachineTypes = WindowMachineTypes> {
  protocolVersion: number;
  keyCodec: z.ZodType<T["key"]>;
  /** Equal keys have equal texts: actors are found by them. */
  keyToString(key: T["key"]): string;
  /** The intents that a window may send. */
  eventCodec: z.ZodType<T["intent"]>;
  snapshotCodec: z.ZodType<T["snapshot"]>;
  /** What a window shows as long as it has no snapshot of the host. */
  unavailableSnapshot(key: T["key"]): T["snapshot"];
}

export interface WindowIntentContract {
  /** One policy for each type of intent. */
  intents: Readonly<Record<string, IntentPolicy>>;
  /** Absent: windows are notified of the outcome in some other way. */
  operationOutcome?: {
    maxEnvelopeBytes: number;
    invocationRefCodec: z.ZodType;
    outcomeCodec: z.ZodType;
  };
}

export interface IntentPolicy {
  /** A tracked intent starts an operation whose end the window learns. */
  completion: "tracked-completion" | "admission-only";
  /** What the window must have seen for the intent to count. */
  observedRevision: { kind: "none" } | { kind: "actor" } | { kind: "domain"; name: string };
}

/** The policy of an intent that the machine's codec has let through. */
export function intentPolicy(
  contract: WindowIntentContract | undefined,
  intent: unknown,
): IntentPolicy | undefined {
  return contract?.intents[(intent as { type: string }).type];
}

/** Names one request of a window, however often it is sent. */
export interface RequestIdentity {
  requestId: string;
  messageId: string;
  idempotencyKey: string;
  windowSessionId: string;
}
