/*
 * Takes an intent from a window, checks it, asks the machine for authorization and passes it on to
 * `admitIntent`. `#prepare` decodes the envelope and captures what the later checks compare
 * against; the receipt ledger then decides whether the work starts or an earlier receipt answers.
 * `#run` authorizes against the actor's present revision and confirms that nothing has moved
 * before it hands over. Code between that confirmation and the actor must stay synchronous, or the
 * authorization could apply to an outdated state.
 */
import { hash } from "node:crypto";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { fitsStructuredByteBudget } from "#bridge/shared/remote-protocol/byte-budget.ts";
import { dispatchFingerprint } from "#bridge/shared/remote-protocol/identities.ts";
import type {
  RemoteDispatchEnvelope,
  RemoteDispatchReceipt,
  RemoteRejectionReason,
} from "#bridge/shared/remote-protocol/records.ts";
import { isThenable } from "#bridge/shared/state/dispatcher.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { MachineDefinition } from "../definition.ts";
import { PendingReceiptLedger } from "../receipt-ledger.ts";
import { admitIntent } from "./admission.ts";
import { actorAddress, isCurrentSender, rateLimited, type RemoteContext } from "./context.ts";
import {
  hasObserved,
  type PreparedDispatch,
  rejected,
  standardRefusals,
} from "./prepared-dispatch.ts";
import type { Subscriptions } from "./subscriptions.ts";

/** Why a dispatch can't even be tried. */
interface Refusal {
  /**
   * A refusal carries the fingerprint where it can, so that a repeated message whose actor has
   * gone since then still matches its stored receipt and is not taken for a conflict.
   */
  readonly reason: RemoteRejectionReason;
  /** Absent when the envelope could not be read that far. */
  readonly fingerprint?: string;
}

/** Brings the intents of windows to their actors and answers each with one receipt. */
export class Dispatches {
  readonly #context: RemoteContext;
  readonly #subscriptions: Subscriptions;
  readonly #receipts: PendingReceiptLedger<RemoteDispatchReceipt>;

  constructor(context: RemoteContext, subscriptions: Subscriptions) {
    const { clock, limits } = context;
    this.#context = context;
    this.#subscriptions = subscriptions;
    this.#receipts = new PendingReceiptLedger({
      clock,
      maxPendingEntries: limits.dispatchesInFlight,
      maxSettledEntries: limits.settledReceipts,
      settledRetentionMs: limits.settledReceiptLifetimeMs,
      disposal: {
        kind: "resolve",
        value: ({ messageId }) => rejected(messageId, "host-disposing"),
      },
    });
  }

  /** A repeated message finds its first receipt, also while that is still on its way. */
  async dispatch(
    endpoint: WindowEndpoint,
    definition: MachineDefinition,
    envelope: RemoteDispatchEnvelope,
  ): Promise<RemoteDispatchReceipt> {
    const { messageId } = envelope;
    // A machine's own limit replaces the general one, whether it is larger or smaller.
    const limit = definition.remote.maxDispatchEnvelopeBytes ?? this.#context.limits.dispatchBytes;
    // Checked before anything is decoded or registered, so an oversized envelope takes no place in
    // the ledger.
    if (!fitsStructuredByteBudget(envelope, limit)) return rejected(messageId, "invalid-event");

    const windowSessionId = this.#context.windows.ensureRegistered(endpoint);
    // Runs for repeated messages too, since the ledger needs the fingerprint to compare them.
    // Their work doesn't start again.
    const prepared = this.#prepare(endpoint, windowSessionId, definition, envelope);
    const isRefused = "reason" in prepared;
    // Refusals go through the ledger as well: if the message succeeded earlier, the claim returns
    // that receipt and this function isn't called.
    const start = isRefused
      ? () => rejected(messageId, prepared.reason)
      : () => this.#run(prepared);
    const claim = this.#receipts.claim({
      scope: windowSessionId,
      messageId,
      fingerprint: prepared.fingerprint ?? "",
      start,
      // A refusal isn't kept because nothing was done: after watching the actor, the window may
      // send the same message again and have it run.
      retention: (settlement) => (isRefused || isPassingObstacle(settlement) ? "remove" : "retain"),
    });
    if ("receipt" in claim) return claim.receipt;
    // The message id was used before in this window session with other content.
    if (claim.kind === "conflict") return rejected(messageId, "invalid-event");
    if (claim.kind === "disposed") return rejected(messageId, "host-disposing");
    // The ledger is full at this point, but a refusal needs no work and can be answered without a
    // place in it.
    if (isRefused) return start();
    throw rateLimited("Remote machine in-flight dispatch limit exceeded");
  }

  dispose(): void {
    this.#receipts.dispose();
  }

  #prepare(
    endpoint: WindowEndpoint,
    windowSessionId: string,
    definition: MachineDefinition,
    envelope: RemoteDispatchEnvelope,
  ): PreparedDispatch | Refusal {
    const { host } = this.#context;
    const { id, remote, remoteIntent } = definition;
    const key = remote.keyCodec.safeParse(envelope.encodedKey);
    if (!key.success) return { reason: "invalid-key" };
    const intent = remote.eventCodec.safeParse(envelope.encodedEvent);
    if (!intent.success) return { reason: "invalid-event" };
    // Must precede the fingerprint and all checks, so that what they saw is what the actor gets.
    if (remoteIntent) deepFreeze(intent.data);

    const fingerprint = dispatchFingerprint(sha256, envelope, key.data, intent.data);
    const address = actorAddress(definition, key.data);
    const watched = this.#subscriptions.find(endpoint, address);
    // Stale covers three cases: the window doesn't watch the actor, another actor has taken its
    // place under the key, or the window expected another instance. An envelope that names no
    // instance passes the last test.
    const isStale =
      !watched ||
      host.peek(id, key.data) !== watched.actor ||
      (envelope.expectedActorInstanceId ?? watched.actor.actorInstanceId) !==
        watched.actor.actorInstanceId;
    if (isStale) return { reason: "stale-actor", fingerprint };
    // The machine's own reasons come last and so replace the standard ones.
    const refusals = { ...standardRefusals, ...remoteIntent?.refusalMap };
    // Compared with false because a machine without this rule yields undefined, which must pass.
    if (remoteIntent?.keyIntentRelationship?.validate(key.data, intent.data) === false)
      return { reason: refusals.keyIntentMismatch, fingerprint };
    // `watched` and `generation` are kept so that `#changeOf` can compare them after the
    // authorization.
    return {
      envelope,
      endpoint,
      sender: { webContentsId: endpoint.id, windowSessionId },
      definition,
      refusals,
      intent: intent.data,
      address,
      watched,
      generation: host.captureAdmissionGeneration(id, key.data),
      fingerprint,
    };
  }

  /** The window is authorized for one state of the actor: again when that moves, but not for ever. */
  async #run(dispatch: PreparedDispatch): Promise<RemoteDispatchReceipt> {
    const { definition, envelope, refusals, watched } = dispatch;
    const { actor } = watched;
    // With a `remoteIntent` a single move of the actor during the authorization ends the dispatch.
    // Otherwise, with a limit of 3, an actor that moves during all three waits leads to
    // `revisionChanged`.
    const attempts = definition.remoteIntent ? 1 : this.#context.limits.authorizationAttempts;
    for (let attempt = 0; attempt < attempts; attempt += 1) {
      // Read before the authorization, so that a revision which changes while it is pending shows
      // up in the comparison below.
      const metadata = actor.getMetadata();
      const authorization = authorize(dispatch);
      // Waiting for an answer that is there would let intents that came together move the actor.
      const refusal = isThenable(authorization) ? await authorization : authorization;
      // A refusal by the machine comes before any change found here, and the changes are looked
      // for after the wait.
      const obstacle = refusal ?? this.#changeOf(dispatch);
      if (obstacle) return rejected(envelope.messageId, obstacle);
      // From here to the actor nothing waits either.
      if (actor.getMetadata().snapshotRevision === metadata.snapshotRevision)
        return hasObserved(dispatch, metadata)
          ? admitIntent(this.#context, dispatch, metadata)
          : rejected(envelope.messageId, refusals.revisionChanged);
    }
    return rejected(envelope.messageId, refusals.revisionChanged);
  }

  /** What has ended since the dispatch was prepared. */
  #changeOf(dispatch: PreparedDispatch): RemoteRejectionReason | null {
    const { host } = this.#context;
    const { endpoint, sender, definition, refusals, address, watched, generation } = dispatch;
    if (!isCurrentSender(this.#context, endpoint, sender.windowSessionId))
      return refusals.transportClosed;
    // Compares the object, not the address: a window that has stopped watching and started again
    // holds a new subscription and counts as changed.
    if (this.#subscriptions.find(endpoint, address) !== watched) return refusals.actorChanged;
    if (!host.isAdmissionGenerationCurrent(definition.id, watched.key, generation))
      return refusals.transportClosed;
    return host.peek(definition.id, watched.key) === watched.actor ? null : refusals.actorChanged;
  }
}

/** Returns why the window may not send the intent; at once, unless the machine has to wait. */
function authorize({
  definition,
  intent: event,
  refusals,
  sender,
  watched: { actor, key },
}: PreparedDispatch): RemoteRejectionReason | null | Promise<RemoteRejectionReason | null> {
  // An error of kind Auth is an answer to the window. Anything else is a failure of the check
  // itself and is thrown on.
  const refuse = (error: unknown) => {
    if (isVelkrinStudioError(error) && error.kind === ErrorKind.Auth) return refusals.authorization;
    throw error;
  };
  // Taken anew on each attempt, so a retry is judged by the state that the actor has moved to.
  const currentState = actor.getSnapshot();
  try {
    // Consent is shown by returning or resolving, whatever the value, and refusal by throwing or
    // rejecting.
    const waiting = definition.remote.authorizeDispatch({ sender, key, event, currentState });
    return isThenable(waiting) ? waiting.then(() => null, refuse) : null;
  } catch (error) {
    return refuse(error);
  }
}

/** The window may try again, and then it may succeed. */
function isPassingObstacle(settlement: PromiseSettledResult<RemoteDispatchReceipt>): boolean {
  // A thrown error is kept, so a repeated message meets the same error and doesn't run again; the
  // event may have reached the actor before the failure.
  if (settlement.status === "rejected") return false;
  const receipt = settlement.value;
  return receipt.kind === "rejected" && receipt.reason === "host-disposing";
}

const sha256 = (bytes: Uint8Array): string => hash("sha256", bytes);

/** Nobody may change an intent between its checks and the event that is made of it. */
function deepFreeze(value: unknown): void {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return;
  // Frozen before its members are visited, so a value that contains itself stops at the `isFrozen`
  // test and doesn't recurse for ever.
  Object.freeze(value);
  for (const member of Object.values(value)) deepFreeze(member);
}
