import type { ActorAdmission } from "./actor-admission.ts";
import type { GateGeneration } from "./admission-gate.ts";
import type { ActorMetadata } from "./definition.ts";

/**
 * "captured" refuses what comes after somebody else has changed the state; "allow-advance" only
 * asks for the same actor.
 */
export type SinkRevisionPolicy = "captured" | "allow-advance";

/** Takes the events of work that began under one state of an actor; late ones are dropped. */
export interface CapturedSink<Event = unknown> {
  /** The actor when the work began. */
  readonly actor: ActorMetadata;
  readonly admissionGeneration: GateGeneration;
  send(event: Event): void;
}

export function createCapturedSink<Event>(
  actor: ActorMetadata,
  admissionGeneration: GateGeneration,
  revisionPolicy: SinkRevisionPolicy,
  deliver: (event: Event, admission: () => ActorAdmission) => void,
): CapturedSink<Event> {
  let expected = actor;
  return Object.freeze({
    actor,
    admissionGeneration,
    send: (event: Event) =>
      deliver(event, () => ({
        generation: admissionGeneration,
        expected:
          revisionPolicy === "captured" ? expected : { actorInstanceId: actor.actorInstanceId },
        // The work's own events don't make it late.
        onSettled: (metadata) => {
          if (metadata.snapshotRevision >= expected.snapshotRevision) expected = metadata;
        },
      })),
  });
}
