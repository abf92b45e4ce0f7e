/*
 * Turns an authorized intent into an event for its actor and waits until the actor has dealt with
 * it. Intents with an operation contract are first admitted to an operation registry, which may
 * join them to an earlier delivery; others are enqueued directly. The actor's result becomes the
 * receipt, and an operation whose event failed or was ignored is taken back or ended. The outcome
 * of the operation travels to the window separately, as it may come long after the receipt.
 */
import { distributedMachineEvents } from "#bridge/contracts/distributed-machine.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { intentPolicy, type RequestIdentity } from "#bridge/shared/machines/window-machine.ts";
import { fitsStructuredByteBudget } from "#bridge/shared/remote-protocol/byte-budget.ts";
import type {
  RemoteDispatchReceipt,
  RemoteOperationOutcomeEnvelope,
  RemoteRejectionReason,
} from "#bridge/shared/remote-protocol/records.ts";
import { ActorAdmissionError, type ActorTicket } from "../actor-admission.ts";
import type { ActorMetadata } from "../definition.ts";
import type { OperationTicket } from "../operation-records.ts";
import { admitTrackedOperation } from "../tracked-operation.ts";
import { isCurrentSender, rateLimited, type RemoteContext } from "./context.ts";
import { type PreparedDispatch, rejected } from "./prepared-dispatch.ts";

/** The operation that an intent has started or joined. */
interface AdmittedOperation {
  /** Null when an earlier delivery of the request has enqueued the event. */
  ticket: ActorTicket | null;
  /**
   * Both methods are for an event that did not take effect: `takeBack` when it failed or the actor
   * went away, `endIgnored` when the actor declined it.
   */
  takeBack(error: unknown): void;
  endIgnored(reason: string, actor: ActorMetadata): void;
}

/** Hands an authorized intent to its actor, which must still be as the window was allowed to. */
export async function admitIntent(
  context: RemoteContext,
  dispatch: PreparedDispatch,
  actor: ActorMetadata,
): Promise<RemoteDispatchReceipt> {
  const { definition, envelope, generation, intent, sender, watched } = dispatch;
  const { messageId, correlationId, causationId } = envelope;
  const requestIdentity = requestIdentityOf(dispatch);
  // Without a `remoteIntent` the window's intent is itself the event that the actor receives.
  const event = definition.remoteIntent
    ? definition.remoteIntent.toInternalEvent({ key: watched.key, intent, sender, requestIdentity })
    : intent;
  // Carries the generation and the metadata captured earlier, so that an actor that has changed
  // since can be told from the one the window was authorized for.
  const enqueue = () =>
    context.host.dispatchCaptured(definition, watched.key, event, generation, actor, {
      messageId,
      correlationId,
      causationId,
    });

  const operation = admitOperation(context, dispatch, { actor, event, requestIdentity }, enqueue);
  // Nothing was enqueued for this delivery, so there is no result to wait for. The receipt gives
  // the actor's position as captured before admission.
  if (operation?.ticket === null) return { kind: "applied", messageId, ...position(actor) };
  // A tracked operation has had its event enqueued during admission; calling `enqueue` for it
  // again would send the event twice.
  const ticket = operation?.ticket ?? enqueue();
  const result = await ticket.settled;
  const settled = ticket.getSettledMetadata();
  // A result without settled metadata has no position to report, so it is treated like a disposed
  // actor.
  if (result.kind === "failed" || result.kind === "disposed" || !settled) {
    const error =
      result.kind === "failed"
        ? result.error
        : new ActorAdmissionError(
            "actor-disposing",
            "Actor disposed before authoritative operation admission completed",
          );
    operation?.takeBack(error);
    // Other errors go to the caller as they are; admission errors become an ordinary receipt with
    // a reason.
    if (!(error instanceof ActorAdmissionError)) throw error;
    return rejected(messageId, reasonOf(error, dispatch));
  }
  if (result.kind === "applied") return { kind: "applied", messageId, ...position(settled) };
  operation?.endIgnored(result.reason, settled);
  return { kind: "ignored", messageId, ...position(settled), reason: result.reason };
}

function position({ actorInstanceId, snapshotRevision, transactionSequence }: ActorMetadata) {
  return { actorInstanceId, revision: snapshotRevision, transactionSequence };
}

function reasonOf(
  { code }: ActorAdmissionError,
  { refusals }: PreparedDispatch,
): RemoteRejectionReason {
  if (code === "stale-actor-instance") return refusals.actorChanged;
  // Codes other than the two stale ones end as "host-disposing", a reason for which `Dispatches`
  // keeps no receipt. The "actor-disposing" error made above takes this way, so the window can
  // repeat the message.
  return code === "stale-actor-revision" ? refusals.revisionChanged : "host-disposing";
}

/** Names the request of a tracked intent. */
function requestIdentityOf({
  definition,
  envelope,
  intent,
  sender,
}: PreparedDispatch): RequestIdentity | undefined {
  if (intentPolicy(definition.remoteIntent, intent)?.completion !== "tracked-completion")
    return undefined;
  const { messageId, correlationId, causationId } = envelope;
  // The correlation id wins over the intent's own `operationId`. If the chosen value is not a
  // string, the intent has no request identity.
  const requestId = correlationId ?? (intent as { operationId?: unknown }).operationId;
  if (typeof requestId !== "string") return undefined;
  const { windowSessionId } = sender;
  return { requestId, messageId, idempotencyKey: causationId ?? messageId, windowSessionId };
}

function admitOperation(
  context: RemoteContext,
  dispatch: PreparedDispatch,
  request: { actor: ActorMetadata; event: unknown; requestIdentity?: RequestIdentity },
  enqueue: () => ActorTicket,
): AdmittedOperation | undefined {
  const { definition, fingerprint, intent, sender, watched } = dispatch;
  const { remoteOperation: contract } = definition;
  // Sees the actor's snapshot at this moment. When it returns nothing, the intent goes on as an
  // untracked one.
  const prepared = contract?.prepare({
    ...request,
    key: watched.key,
    intent,
    sender,
    currentState: watched.actor.getSnapshot(),
    fingerprint,
  });
  if (!contract || !prepared) return undefined;

  const { registry } = prepared;
  const receiptOf = (actor: ActorMetadata) => ({ actor, acknowledgedAt: context.clock.now() });
  const admission = admitTrackedOperation({
    ...prepared,
    enqueue,
    // If enqueuing fails there is no settled metadata, so the receipt falls back on the actor as
    // it was before.
    receiptOnEnqueueFailure: () => receiptOf(request.actor),
  });
  const { requestId, invocationRef } = admission.operation;
  // Not awaited, because the receipt must not wait for the end of the operation. Joined deliveries
  // come through here as well, so they are told the outcome too.
  void sendOutcome(context, dispatch, admission.operation);
  const takeBack = (error: unknown) =>
    void registry.rollbackAdmission(requestId, invocationRef, error);
  return {
    ticket: admission.kind === "enqueued" ? admission.enqueueResult : null,
    takeBack,
    // With an `ignoredOutcome` the operation settles and the window hears of it; without one it is
    // rolled back and no outcome is sent. The dispatch receipt says "ignored" either way.
    endIgnored(reason, actor) {
      if (contract.ignoredOutcome) {
        const outcome = contract.ignoredOutcome(reason);
        registry.settle(requestId, invocationRef, outcome, receiptOf(actor));
      } else {
        takeBack(
          new ActorAdmissionError(
            "stale-actor-revision",
            `Actor ignored the correlated operation: ${reason}`,
          ),
        );
      }
    },
  };
}

/** Tells the window how its operation ended, unless another page has taken its place. */
async function sendOutcome(
  context: RemoteContext,
  { definition, endpoint, sender, watched }: PreparedDispatch,
  { requestId, settled }: OperationTicket,
): Promise<void> {
  const { id, remote, remoteIntent } = definition;
  const contract = remoteIntent?.operationOutcome;
  if (!contract) return;
  // A rejection becomes null, which keeps this unawaited call from causing an unhandled rejection.
  const settlement = await settled.catch(() => null);
  // An operation that was taken back has no outcome.
  if (!settlement || !isCurrentSender(context, endpoint, sender.windowSessionId)) return;
  try {
    // Both codecs parse inside the `try`, so an outcome that doesn't fit its contract is reported
    // and not sent.
    const envelope: RemoteOperationOutcomeEnvelope = {
      protocolVersion: remote.protocolVersion,
      machineId: id,
      encodedKey: watched.key,
      requestId,
      invocationRef: contract.invocationRefCodec.parse(settlement.invocationRef),
      outcome: contract.outcomeCodec.parse(settlement.outcome),
      actor: settlement.receipt.actor,
    };
    // The error goes no further than the `catch` below: the window gets no envelope, and the
    // failure is reported on the host.
    if (!fitsStructuredByteBudget(envelope, contract.maxEnvelopeBytes))
      throw rateLimited(`Remote operation outcome exceeds the transport limit for ${id}`);
    safeSend(endpoint, distributedMachineEvents.operationOutcome.channel, envelope);
  } catch (error) {
    context.reportError(error);
  }
}
