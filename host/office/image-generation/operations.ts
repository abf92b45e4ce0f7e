/*
 * Lets a window wait for the end of a generation that it submitted. The remote contract hands the
 * registry, request id and owner of each SUBMIT to the machine's host, and the publisher is bound
 * to that same registry. A wait then looks up the ticket by request id and window session and
 * returns the settled outcome. The owner fields filled in at submission decide which operations a
 * later release by app or actor reaches.
 */
import {
  imageGenerationContracts,
  type ImageGenerationOutcome,
} from "#bridge/contracts/image-generation.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { imageGenerationWindowMachine } from "#bridge/shared/machines/image-generation.ts";
import type { ActorMetadata, RemoteOperationContract } from "#host/machines/definition.ts";
import { OperationRegistry } from "#host/machines/operation-registry.ts";
import { createOperationOutcomePublisher } from "#host/machines/tracked-operation.ts";
import type { ImageGenerationTypes } from "./state.ts";
import { type IgnoreReason, invocationRefOf } from "./transition.ts";

/** All jobs share one actor; this key lets a deletion release those of one app. */
const keyIdOf = (appId: number) => `app:${appId}`;

/** The submissions whose end a window can wait for. */
export class ImageGenerationOperations {
  /**
   * The registry can end an operation without an event of the state machine: by disposal, by
   * supersession or because enqueueing failed. These callbacks supply the outcome that a waiting
   * window receives then.
   */
  readonly #registry = new OperationRegistry<ImageGenerationOutcome>({
    maxUnresolved: 64,
    maxSettledReplay: 128,
    now: Date.now,
    disposalOutcome: (cause) => ({ kind: "disposed", jobId: "", cause }),
    supersededOutcome: () => ({ kind: "rejected", jobId: "", reason: "stale-operation" }),
    enqueueFailureOutcome: () => ({
      kind: "failed",
      jobId: "",
      message: "Image generation admission failed",
      failureKind: "unexpected",
    }),
  });

  readonly remoteContract: RemoteOperationContract<ImageGenerationTypes> = {
    prepare: ({ intent, sender, actor, fingerprint }) => {
      // Other intents, such as a cancel request, get no ticket of their own; their effect shows in
      // the outcome of the submission they concern.
      if (intent.type !== "SUBMIT") return undefined;
      // Each release matches one of these fields: keyId for an app, actorInstanceId for an actor.
      // windowSessionId is what ticket lookups compare.
      const owner = {
        hostId: "main",
        machineId: imageGenerationWindowMachine.id,
        keyId: keyIdOf(intent.job.targetAppId),
        actorInstanceId: actor.actorInstanceId,
        actorRevision: actor.snapshotRevision,
        windowSessionId: sender.windowSessionId,
      };
      return {
        registry: this.#registry,
        identity: { requestId: intent.requestId, fingerprint, owner },
        createInvocationRef: () => invocationRefOf(intent),
      };
    },
    ignoredOutcome: (reason: IgnoreReason): ImageGenerationOutcome => ({
      kind: "rejected",
      jobId: "",
      reason,
    }),
    // The predicate accepts each owner, so this release is not limited to an app or actor.
    releaseManager: () => void this.#registry.releaseOwned("host", () => true),
  };

  createPublisher(getMetadata: () => ActorMetadata) {
    return createOperationOutcomePublisher(this.#registry, () => ({
      actor: getMetadata(),
      acknowledgedAt: Date.now(),
    }));
  }

  owns(requestId: string, windowSessionId: string): boolean {
    return this.#ticketFor(requestId, windowSessionId) !== undefined;
  }

  async waitFor(requestId: string, windowSessionId: string): Promise<ImageGenerationOutcome> {
    const ticket = this.#ticketFor(requestId, windowSessionId);
    // An unknown request and one from another window session give the same error, because the
    // lookup filters by session.
    if (!ticket)
      throw new VelkrinStudioError("Image generation operation not found", ErrorKind.NotFound);
    return (await ticket.settled).outcome;
  }

  /** This and `releaseApp` end what still runs as "disposed". */
  releaseActor(actorInstanceId: string): void {
    this.#registry.releaseOwned("actor", (owner) => owner.actorInstanceId === actorInstanceId);
  }

  releaseApp(appId: number): void {
    this.#registry.releaseOwned("key", ({ keyId }) => keyId === keyIdOf(appId));
  }

  #ticketFor(requestId: string, windowSessionId: string) {
    return this.#registry.ticketFor(
      requestId,
      (owner) => owner.windowSessionId === windowSessionId,
    );
  }
}

export function registerImageGenerationWaitHandler(operations: ImageGenerationOperations): void {
  // The session comes from the sender of the call and not from its payload, so a window can't name
  // another session.
  registerContractHandler(imageGenerationContracts.waitForOperation, ({ sender }, { requestId }) =>
    operations.waitFor(requestId, windowRegistry.ensureRegistered(sender)),
  );
}
