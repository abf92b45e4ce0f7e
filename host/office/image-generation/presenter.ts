import {
  imageGenerationEvents,
  type ImageGenerationPresentation,
} from "#bridge/contracts/image-generation.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { type ImageGenerationState, isTerminalJob } from "./state.ts";

/** Tells the window that started a job, and no other, how it goes. */
export class ImageGenerationPresenter {
  /** The window session of each running job; the operation registry bounds their number. */
  readonly #initiators = new Map<string, string>();

  recordInitiator(jobId: string, windowSessionId: string): void {
    this.#initiators.set(jobId, windowSessionId);
  }

  present({ jobs }: ImageGenerationState, jobId: string): void {
    const job = jobs.find(({ id }) => id === jobId);
    const session = this.#initiators.get(jobId);
    if (!job || !session) return;
    const pendingCount = jobs.filter(
      ({ id, status }) => status === "pending" && this.#initiators.get(id) === session,
    ).length;
    safeSend(
      windowRegistry.endpointForSession(session),
      imageGenerationEvents.presentation.channel,
      presentationOf(job, pendingCount),
    );
    if (isTerminalJob(job)) this.#initiators.delete(jobId);
  }

  /** Once the app's jobs are cancelled for its deletion, their windows stop counting them. */
  forgetApp(appId: number, state: ImageGenerationState): void {
    for (const { id, targetAppId } of state.jobs)
      if (targetAppId === appId) this.present(state, id);
  }

  clear(): void {
    this.#initiators.clear();
  }
}

function presentationOf(
  { status, result, error, lateAfterCancel }: ImageGenerationJob,
  pendingCount: number,
): ImageGenerationPresentation {
  if (result && !lateAfterCancel) return { type: "succeeded", result, pendingCount };
  if (status === "error")
    return { type: "failed", message: error || "Image generation failed", pendingCount };
  return { type: "progress", pendingCount };
}
