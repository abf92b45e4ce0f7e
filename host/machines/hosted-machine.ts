/*
 * Keeps the state of one machine and the operations on it: finding an actor by the text of its
 * key, fencing a key and disposing of the actors. The functions take the record and hold nothing
 * themselves, so the map of actors, the gate and the untracked keys are what they share. Each
 * refusal is an ActorAdmissionError with its own code.
 */
import { ActorAdmissionError } from "./actor-admission.ts";
import type { KeyedAdmissionGate, KeyFence } from "./admission-gate.ts";
import { Construction } from "./construction.ts";
import type { ActorDisposalCause, MachineDefinition } from "./definition.ts";
import type { LocalActor } from "./local-actor.ts";
import type { MachineFence } from "./machine-fence.ts";

/** One machine of a host with all its actors. */
export interface HostedMachine {
  readonly definition: MachineDefinition;
  readonly gate: KeyedAdmissionGate;
  /** By the text of the key, so that equal keys are one actor. */
  readonly actors: Map<string, LocalActor | Construction>;
  /** Keys whose work nobody can wait for. */
  readonly untrackedKeys: Set<string>;
  /** How often all actors were disposed. */
  generation: number;
  disposal: Promise<void> | null;
  fence: MachineFence | null;
}

export function keyText({ definition }: HostedMachine, key: unknown): string {
  return definition.remote.keyToString(key);
}

/** The actor that holds the place of the key; refused unless it takes events. */
export function findActor(
  { definition, actors }: HostedMachine,
  text: string,
): LocalActor | undefined {
  const actor = actors.get(text);
  // Asked before the construction check, so an entry that is both under construction and ending is
  // refused as disposing. A key without an entry gives undefined, not an error.
  if (actor?.isDisposing()) throw actorDisposing(definition.id);
  if (actor instanceof Construction)
    throw new ActorAdmissionError("actor-constructing", `Actor ${definition.id} is constructing`);
  return actor;
}

export function assertNotFenced({ definition, fence }: HostedMachine): void {
  if (fence)
    throw new ActorAdmissionError("key-fenced", `Actor machine ${definition.id} is fenced`);
}

export function disposeActors(
  { actors }: HostedMachine,
  cause: ActorDisposalCause,
): Promise<void>[] {
  // The values are copied first, so an actor that leaves the map while it ends can't disturb the
  // loop. Entries under construction are disposed too.
  return [...actors.values()].map((actor) => actor.dispose(cause));
}

export function fenceKey(
  { definition, gate, untrackedKeys }: HostedMachine,
  text: string,
  allowDuringDrain: (event: unknown) => boolean,
): KeyFence {
  const assertTracked = () => {
    if (untrackedKeys.has(text))
      throw new ActorAdmissionError(
        "untracked-command-completion",
        `Actor ${definition.id} handed off command work without a completion promise`,
      );
  };
  // Comes before the gate is touched, so a refused key has no fence begun.
  assertTracked();
  const fence = gate.beginFence(text, allowDuringDrain);
  return {
    ...fence,
    seal: async () => {
      await fence.seal();
      // Asked again because a command may have handed off untracked work while the seal was
      // awaited; the seal then rejects.
      assertTracked();
    },
  };
}

export const hostDisposed = () => new ActorAdmissionError("host-disposed", "ActorHost is disposed");
export const machineDisposing = (id: string) =>
  new ActorAdmissionError("machine-disposing", `Machine ${id} is disposing`);
export const actorDisposing = (id: string) =>
  new ActorAdmissionError("actor-disposing", `Actor ${id} is disposing`);
export const actorMissing = (id: string) =>
  new ActorAdmissionError("stale-actor-instance", `Actor ${id} no longer exists`);
