/*
 * Holds what a remote dispatch is judged by: the record gathered for it, the mapping from refusals
 * to rejection reasons, and the check that its window has seen the state the intent depends on.
 * The check reads intent, envelope and actor from that record, while the current snapshot revision
 * comes from the metadata its caller passes in.
 */
import { intentPolicy } from "#bridge/shared/machines/window-machine.ts";
import type {
  RemoteDispatchEnvelope,
  RemoteDispatchReceipt,
  RemoteRejectionReason,
} from "#bridge/shared/remote-protocol/records.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { AdmissionGeneration } from "../actor-host.ts";
import type {
  ActorMetadata,
  MachineDefinition,
  RemoteRefusalMap,
  RemoteSender,
} from "../definition.ts";
import type { WatchedActor } from "./subscriptions.ts";

/** A dispatch together with the world that it was made for. */
export interface PreparedDispatch {
  readonly envelope: RemoteDispatchEnvelope;
  readonly endpoint: WindowEndpoint;
  readonly sender: RemoteSender;
  readonly definition: MachineDefinition;
  readonly refusals: RemoteRefusalMap;
  readonly intent: unknown;
  readonly address: string;
  readonly watched: WatchedActor;
  readonly generation: AdmissionGeneration;
  readonly fingerprint: string;
}

export const standardRefusals: RemoteRefusalMap = {
  authorization: "unauthorized",
  keyIntentMismatch: "invalid-event",
  actorChanged: "stale-actor",
  revisionChanged: "revision-conflict",
  transportClosed: "host-disposing",
};

export function rejected(messageId: string, reason: RemoteRejectionReason): RemoteDispatchReceipt {
  return { kind: "rejected", messageId, reason };
}

/** Whether the window has seen what the intent depends on. */
export function hasObserved(
  { definition, envelope, intent, watched }: PreparedDispatch,
  { snapshotRevision }: ActorMetadata,
): boolean {
  const { remote, remoteIntent } = definition;
  const { expectedActorInstanceId, expectedRevision } = envelope;
  const observed = intentPolicy(remoteIntent, intent)?.observedRevision;
  // Such an intent passes whatever revision the envelope names, even none.
  if (observed?.kind === "none") return true;
  if (observed?.kind === "domain") {
    const { key, actor } = watched;
    const revision = remoteIntent?.resolveDomainRevision?.({
      name: observed.name,
      key,
      intent,
      currentState: actor.getSnapshot(),
    });
    // An undefined revision, from a resolver or for lack of one, means no. Without the first test,
    // an envelope that also leaves its revision out would compare equal.
    return revision !== undefined && expectedRevision === revision;
  }
  if (observed && expectedActorInstanceId === undefined) return false;
  // An observed policy that gets this far makes the revision binding; without one, the revision
  // policy decides. At snapshot revision 4, an expected 3 fails if binding and passes otherwise.
  const isRequired = observed ?? remote.revisionPolicy?.(intent) === "reject-stale";
  return !isRequired || expectedRevision === snapshotRevision;
}
