import { useState } from "react";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import {
  imageGenerationActorKey,
  type ImageGenerationIntent,
  type ImageGenerationJob,
  type ImageGenerationJobSpec,
  imageGenerationWindowMachine,
} from "#bridge/shared/machines/image-generation.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { createPreparedRequest } from "#ui/machines/prepared-request/prepared-request.ts";
import { PreparedRequestScope } from "#ui/machines/prepared-request/scope.ts";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { RemoteMachineTransportError } from "#ui/machines/transport-error.ts";
import { useRemoteActor } from "#ui/machines/use-remote-actor.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

const newId = (kind: string) => defaultIdSource.next(`image-generation-${kind}`);

const requestScope = createManagerProvider<PreparedRequestScope>({
  name: "ImageGeneration",
  useOwnedManager: () => useState(() => new PreparedRequestScope(newId("window")))[0],
});

/** Holds the window's open image requests; they are let go together with it. */
export const ImageGenerationProvider = requestScope.Provider;

/** The jobs of every window and app. */
export function useImageGenerationJobs(): readonly ImageGenerationJob[] {
  return useRemoteActor(imageGenerationWindowMachine, imageGenerationActorKey).state.jobs;
}

export type ImageRequest = Omit<ImageGenerationJobSpec, "id" | "startedAt">;

/** Starts and cancels jobs. A failure shows as a toast, and is never retried by itself. */
export function useImageGeneration() {
  const scope = requestScope.useManager();
  const actor = useRemoteMachineManager().actor(
    imageGenerationWindowMachine,
    imageGenerationActorKey,
  );

  /** Resolves to whether the host admitted it. The request stays open until the job ends. */
  const send = async (intent: ImageGenerationIntent, jobRequestId: string): Promise<boolean> => {
    const isStart = intent.type === "SUBMIT";
    const prefix = isStart ? "" : "cancel-";
    const request = createPreparedRequest({
      scope,
      identity: {
        requestId: isStart ? jobRequestId : newId("cancel"),
        messageId: newId(`${prefix}message`),
        idempotencyKey: newId(`${prefix}delivery`),
        windowSessionId: scope.windowSessionId,
      },
      fingerprint: JSON.stringify(intent),
      retry: { kind: "none" },
      classifyFailure: (error) =>
        error instanceof RemoteMachineTransportError
          ? { kind: "disconnect", retryable: false, admission: "unknown" }
          : { kind: "unexpected" },
      async dispatch({ messageId, requestId }) {
        const lease = actor.retain();
        try {
          await lease.ready;
          const receipt = await actor.dispatch(intent, {
            messageId,
            correlationId: requestId,
            causationId: isStart ? undefined : jobRequestId,
          });
          if (receipt.kind !== "applied") {
            lease.release();
            return { kind: "refused", reason: receipt.reason };
          }
          const settled = ipcClient.imageGeneration
            .waitForOperation({ requestId: jobRequestId })
            .finally(() => lease.release());
          return { kind: "admitted", admission: receipt, disposition: "fresh", settled };
        } catch (error) {
          lease.release();
          throw error;
        }
      },
    });
    const admission = await request.admission.catch(() => null);
    return admission?.kind === "admitted";
  };

  return {
    /** Resolves to the id of the new job, or to null when it did not start. */
    async start(spec: ImageRequest): Promise<string | null> {
      const job = { ...spec, id: newId("job"), startedAt: Date.now() };
      const requestId = newId("request");
      if (await send({ type: "SUBMIT", job, requestId, operationId: newId("runtime") }, requestId))
        return job.id;
      showError("Image generation is temporarily unavailable. Please try again.");
      return null;
    },
    async cancel(jobId: string): Promise<void> {
      const job = actor.getSnapshot().jobs.find(({ id }) => id === jobId);
      if (!job?.activeInvocationRef) return;
      const { activeInvocationRef, requestId } = job;
      if (!(await send({ type: "CANCEL_REQUESTED", jobId, activeInvocationRef }, requestId)))
        showError("Could not cancel image generation. Please try again.");
    },
  };
}
