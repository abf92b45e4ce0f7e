/*
 * Assembles the image generation machine from its transition, its command runner and the services
 * that it is given. Windows reach it through the remote part, which checks each submission and
 * cancellation before it is dispatched and sends back the jobs with a revision. When the actor
 * shuts down or is disposed of, the lifecycle hooks cancel running requests, release those who
 * wait for a result, and clear the presenter.
 */
import { authError } from "#bridge/shared/errors.ts";
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  imageGenerationIntentPolicies,
  imageGenerationWindowMachine,
} from "#bridge/shared/machines/image-generation.ts";
import { defineFrameworkCoveredMachine, hostHeldLifecycle } from "#host/machines/definition.ts";
import { imageGenerationCommandRunner, pruneTimerOf } from "./command-runner.ts";
import type { ImageGenerationOperations } from "./operations.ts";
import type { ImageGenerationPresenter } from "./presenter.ts";
import type { ImageGenerationService } from "./service.ts";
import type { ImageGenerationTypes } from "./state.ts";
import { imageGenerationTransition } from "./transition.ts";

interface ImageGenerationServices {
  service: ImageGenerationService;
  presenter: ImageGenerationPresenter;
  operations: ImageGenerationOperations;
}

/** Generates the images that users ask for; one actor holds the jobs of all apps. */
export function createImageGenerationMachine({
  service,
  presenter,
  operations,
}: ImageGenerationServices) {
  const { id, remote } = imageGenerationWindowMachine;
  return defineFrameworkCoveredMachine<ImageGenerationTypes>({
    id,
    host: "main",
    initialState: () => ({ jobs: [] }),
    transition: imageGenerationTransition,
    createCommandRunner: (context) => imageGenerationCommandRunner(context, service, presenter),
    // Other jobs change the state while one runs.
    commandSinkRevisionPolicy: "allow-advance",
    createOutcomePublisher: (context) => operations.createPublisher(() => context.getMetadata()),
    // Compares the jobs before and after a change and removes the timers of those that are gone. A
    // job can vanish before its half hour is over, for example with its app, and its timer would
    // otherwise stay behind.
    createBeforeCommit: (context) => (previous, next) => {
      const remaining = new Set(next.jobs.map((job) => job.id));
      for (const job of previous.jobs)
        if (!remaining.has(job.id)) context.timers.remove(pruneTimerOf(job.id));
    },
    lifecycle: {
      ...hostHeldLifecycle,
      entityDeletion: "retain",
      flushOnShutdown: true,
      settleWaiters: ({ metadata }) => operations.releaseActor(metadata.actorInstanceId),
      // Cancelling alone isn't enough here: the flush also waits for the requests to settle.
      flush: () => service.cancelAndSettleAll(),
      onDisposed: () => presenter.clear(),
    },
    remote: {
      ...remote,
      maxDispatchEnvelopeBytes: 256 * 1024,
      maxSnapshotEnvelopeBytes: 1024 * 1024,
      projectSnapshot: ({ jobs }, _key, { snapshotRevision }) => ({
        jobs: [...jobs],
        revision: snapshotRevision,
      }),
      // Any window may follow the jobs, including those that another window started.
      authorizeSubscribe: () => {},
      authorizeDispatch({ sender: { windowSessionId }, event, currentState }) {
        if (event.type === "SUBMIT") {
          // Throws if the app doesn't exist, so such a job never enters the state.
          service.requireTargetApp(event.job.targetAppId);
          // Records the window that really sent the event and overwrites any value that came with
          // it. The event is changed in place.
          Object.assign(event, { initiatorWindowSessionId: windowSessionId });
          return;
        }
        // A job that is unknown, has no active invocation or has moved on to another one fails the
        // first check. The ids in the event aren't proof of ownership, since every subscriber can
        // see them in the snapshot, so the second check asks which window made the request.
        const job = currentState.jobs.find((other) => other.id === event.jobId);
        const active = job?.activeInvocationRef;
        if (!active || !isSameInvocationRef(active, event.activeInvocationRef))
          throw authError("Cancellation does not target the active image generation");
        if (!operations.owns(job.requestId, windowSessionId))
          throw authError("Cancellation does not belong to the initiating window");
      },
    },
    remoteIntentDeclaration: { intents: imageGenerationIntentPolicies },
    remoteOperation: operations.remoteContract,
  });
}
