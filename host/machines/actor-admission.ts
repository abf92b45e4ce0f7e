import type { DispatchContext, DispatchResult } from "#bridge/shared/state/dispatcher.ts";
import { type GateGeneration, KeyedAdmissionGateError } from "./admission-gate.ts";
import type { ActorMetadata } from "./definition.ts";

/** What an event relies on; one without a generation comes fresh, from outside. */
export interface ActorAdmission {
  /** The era of the key in which the work began that sends the event. */
  generation?: GateGeneration;
  /** Refuses another actor, and another revision if one is given. */
  expected?: { actorInstanceId: string; snapshotRevision?: number };
  dispatchContext?: DispatchContext;
  /** Is notified how far the actor had come right after the event's transition. */
  onSettled?(metadata: ActorMetadata): void;
}

export interface ActorTicket<State = unknown> {
  /** Never fails. */
  readonly settled: Promise<DispatchResult<State>>;
  /** The actor right after the event's transition; nothing if there was none. */
  getSettledMetadata(): ActorMetadata | undefined;
}

/** The ticket of an event that reached no actor. */
export function refusedTicket(error: unknown): ActorTicket<never> {
  return {
    settled: Promise.resolve({ kind: "failed", stage: "before-admission", error }),
    getSettledMetadata: () => undefined,
  };
}

type ActorAdmissionCode =
  | "host-disposed"
  | "machine-disposing"
  | "actor-disposing"
  | "actor-constructing"
  | "stale-actor-instance"
  | "stale-actor-revision"
  | "stale-admission-generation"
  | "key-fenced"
  | "subscription-does-not-create"
  | "dispatch-does-not-create"
  | "untracked-command-completion";

/** Work came too late, or while the actor was fenced; whoever sent it decides what that means. */
export class ActorAdmissionError extends Error {
  override readonly name = "ActorAdmissionError";
  readonly code: ActorAdmissionCode;

  constructor(code: ActorAdmissionCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** Runs a check of the admission gate, whose refusals become those of the actor's host. */
export function checkAdmission<T>(check: () => T): T {
  try {
    return check();
  } catch (error) {
    if (!(error instanceof KeyedAdmissionGateError)) throw error;
    const code = error.code === "stale-generation" ? "stale-admission-generation" : "key-fenced";
    throw new ActorAdmissionError(code, error.message, { cause: error });
  }
}
