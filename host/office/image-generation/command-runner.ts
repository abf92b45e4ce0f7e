/*
 * Carries out the commands that the state machine issues and reports back with events. Generating
 * an image is the long one: it runs through a handler that turns the result, a failure or a
 * cancellation into an event for the same job and invocation. The other commands cancel a request,
 * set the timer that removes an ended job, or inform windows and caches.
 */
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, errorMessage, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ImageGenerationResult } from "#bridge/shared/machines/image-generation.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  type CorrelatedEffectHandler,
  runCorrelatedEffect,
} from "#host/machines/correlated-effect.ts";
import type { CommandRunner, MachineContext } from "#host/machines/definition.ts";
import { cancelledMessage } from "./cancellation.ts";
import type { ImageGenerationPresenter } from "./presenter.ts";
import type { ImageGenerationService } from "./service.ts";
import type {
  GenerateImageCommand,
  ImageGenerationEvent,
  ImageGenerationTypes,
  JobFailure,
} from "./state.ts";

const logger = createLogger("image_generation_service");

/**
 * Half an hour, after which `PRUNE_JOB` is sent for the job.
 */
const keepEndedJobMs = 30 * 60 * 1000;

/**
 * The machine's definition removes timers by this same key, so both sides must build it here.
 */
export const pruneTimerOf = (jobId: string) => `terminal:${jobId}`;

export function imageGenerationCommandRunner(
  context: MachineContext<ImageGenerationTypes>,
  service: ImageGenerationService,
  presenter: ImageGenerationPresenter,
): CommandRunner<ImageGenerationTypes> {
  const handlers = { GenerateImage: generationHandler(service) };
  return async (command, send) => {
    switch (command.type) {
      case "GenerateImage":
        await runCorrelatedEffect({
          command,
          handlers,
          sink: { send },
          reportUnexpected: (error) =>
            logger.error("Unexpected image generation effect failure", error),
        });
        break;
      case "RequestCancel":
        // The confirmation follows at once and doesn't wait for the request to stop. It carries
        // over the fields of the command, so it names the same invocation.
        service.cancel(command.invocationRef.operationId);
        context.send({ ...command, type: "CANCEL_CONFIRMED" });
        break;
      case "SchedulePrune":
        // Setting the timer again for the same job replaces the earlier one, because the key
        // depends only on the job.
        context.timers.replace(
          pruneTimerOf(command.jobId),
          undefined,
          keepEndedJobMs,
          () => ({ type: "PRUNE_JOB", jobId: command.jobId }),
          // Not the command's own `send`: every deletion of an app in the meantime outdates that.
          (event) => context.send(event),
        );
        break;
      case "Present":
        presenter.present(context.getSnapshot(), command.jobId);
        break;
      case "RecordInitiator":
        presenter.recordInitiator(command.jobId, command.windowSessionId);
        break;
      case "InvalidateMediaQueries":
        publishInvalidations([{ family: "media" }]);
    }
  };
}

type GenerationHandler = CorrelatedEffectHandler<
  GenerateImageCommand,
  ImageGenerationEvent,
  ImageGenerationResult,
  JobFailure
>;

/**
 * The operation id of the invocation doubles as the request id, which is how `RequestCancel` can
 * find the running request.
 */
function generationHandler(service: ImageGenerationService): GenerationHandler {
  return {
    run: ({ params, invocationRef }) =>
      service.generate({ ...params, requestId: invocationRef.operationId }),
    succeeded: ({ jobId, invocationRef }, result) => ({
      type: "JOB_SUCCEEDED",
      jobId,
      invocationRef,
      result,
    }),
    failed: jobFailed,
    // A cancellation also arrives as `JOB_FAILED`; only its kind sets it apart.
    cancelled: (command) =>
      jobFailed(command, { kind: "user_cancelled", message: cancelledMessage }),
    // Decides by the type of the error first. Errors of the app itself are expected and count as
    // the provider's, whatever their kind, except for a cancellation by the user. Anything else is
    // unexpected but keeps its message.
    classifyFailure(error) {
      const message = errorMessage(error);
      if (!isVelkrinStudioError(error))
        return { kind: "unexpected", failure: { kind: "unexpected", message } };
      if (error.kind === ErrorKind.UserCancelled) return { kind: "cancelled" };
      return { kind: "expected", failure: { kind: "provider", message } };
    },
  };
}

function jobFailed(
  { jobId, invocationRef }: GenerateImageCommand,
  failure: JobFailure,
): ImageGenerationEvent {
  return { type: "JOB_FAILED", jobId, invocationRef, ...failure };
}
