/*
 * Lets a component list image generation jobs, start one and cancel one, through the image
 * generation window machine that the hooks here share under one actor key. Starting and cancelling
 * both build an intent and pass it to one sender, which holds the remote actor for the length of
 * the dispatch and turns the outcome into a boolean. The caller then shows a toast on false.
 */
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import {
  imageGenerationActorKey,
  type ImageGenerationIntent,
  type ImageGenerationJob,
  type ImageGenerationJobSpec,
  imageGenerationWindowMachine,
} from "#bridge/shared/machines/image-generation.ts";
import type { DispatchOptions } from "#ui/machines/dispatch-envelope.ts";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { useRemoteActor } from "#ui/machines/use-remote-actor.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

const newId = (kind: string) => defaultIdSource.next(`image-generation-${kind}`);

/** The jobs of every window and app. */
export function useImageGenerationJobs(): readonly ImageGenerationJob[] {
  return useRemoteActor(imageGenerationWindowMachine, imageGenerationActorKey).state.jobs;
}

export type ImageRequest = Omit<ImageGenerationJobSpec, "id" | "startedAt">;

/** Starts and cancels jobs. A failure shows as a toast, and is never retried by itself. */
export function useImageGeneration() {
  const { t } = useTranslator("home");
  const actor = useRemoteMachineManager().actor(
    imageGenerationWindowMachine,
    imageGenerationActorKey,
  );

  /** Resolves to whether the host took the intent. */
  const send = async (intent: ImageGenerationIntent, options: DispatchOptions) => {
    // The lease is taken before waiting for the actor to be ready and given back in the finally
    // block, so a failed dispatch does not keep the actor retained.
    const lease = actor.retain();
    try {
      await lease.ready;
      // Any result kind other than "applied" counts as a failure, just like a thrown error, so
      // callers have one case to handle.
      return (await actor.dispatch(intent, options)).kind === "applied";
    } catch (error) {
      console.error("The image generation request failed:", error);
      return false;
    } finally {
      lease.release();
    }
  };

  return {
    /** Resolves to the id of the new job, or to null when it did not start. */
    async start(spec: ImageRequest): Promise<string | null> {
      const job = { ...spec, id: newId("job"), startedAt: Date.now() };
      // The same id goes into the intent and into the dispatch options, which ties the stored job
      // to the dispatch that began it.
      const requestId = newId("request");
      const intent = { type: "SUBMIT", job, requestId, operationId: newId("runtime") } as const;
      if (await send(intent, { correlationId: requestId })) return job.id;
      showError(t("shared.imageGeneration.imageGenerationTemporarilyUnavailable"));
      return null;
    },
    async cancel(jobId: string): Promise<void> {
      const job = actor.getSnapshot().jobs.find(({ id }) => id === jobId);
      // A job that is unknown or has no active invocation is left alone without a toast.
      if (!job?.activeInvocationRef) return;
      // The cancellation gets a correlation id of its own and names the request that started the
      // job as its cause.
      const { activeInvocationRef, requestId: causationId } = job;
      const intent = { type: "CANCEL_REQUESTED", jobId, activeInvocationRef } as const;
      if (!(await send(intent, { correlationId: newId("cancel"), causationId })))
        showError(t("shared.imageGeneration.couldNotCancelImage"));
    },
  };
}
