import { imageGenerationActorKey as key } from "#bridge/shared/machines/image-generation.ts";
import { AppOperationGate } from "#host/apps/operation-gate.ts";
import type { BackgroundWork, ClosedWork } from "#host/apps/services.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { createImageGenerationMachine } from "./definition.ts";
import { ImageGenerationOperations } from "./operations.ts";
import { ImageGenerationPresenter } from "./presenter.ts";
import { ImageGenerationService } from "./service.ts";
import type { ImageGenerationEvent, ImageGenerationTypes } from "./state.ts";

/** What lets the running jobs of all apps come to their end while an app is being deleted. */
const drainEvents = new Set<ImageGenerationEvent["type"]>([
  "APP_DELETION_STARTED",
  "JOB_SUCCEEDED",
  "JOB_FAILED",
  "CANCEL_REQUESTED",
  "PRUNE_JOB",
]);

/** The machine, and the way to stop it before an app is deleted or everything is reset. */
export function createImageGenerationWork() {
  const gate = new AppOperationGate();
  const operations = new ImageGenerationOperations();
  const presenter = new ImageGenerationPresenter();
  const service = new ImageGenerationService(gate);
  const machine = createImageGenerationMachine({ service, presenter, operations });

  function closeForDeletion(appId: number): ClosedWork {
    const fence = mainActorHost.beginFence(machine, {
      key,
      allowDuringDrain: ({ type }) => drainEvents.has(type),
    });
    const reopenGate = gate.fence(appId);
    const actor = mainActorHost.peek<ImageGenerationTypes>(machine.id, key);
    return {
      async settle() {
        if (actor) {
          await actor.enqueue({ type: "APP_DELETION_STARTED", appId }).settled;
          presenter.forgetApp(appId, actor.getSnapshot());
        }
        await fence.seal();
      },
      async dispose() {
        if (!fence.commit() || !fence.release())
          throw new Error("Image-generation deletion fence is no longer current");
        await actor?.enqueue({ type: "APP_DELETED", appId }).settled;
        operations.releaseApp(appId);
      },
      async reopen(isDeleted) {
        reopenGate();
        if (isDeleted) return;
        // The end of a fence outdates all running jobs: without this their results would be lost.
        await fence.seal();
        fence.abort();
      },
    };
  }

  const work: BackgroundWork = {
    name: "image-generation",
    close: (appId) =>
      appId === "all"
        ? { reopen: gate.fence("all"), dispose: () => mainActorHost.disposeMachine(machine.id) }
        : closeForDeletion(appId),
  };
  return { machine, operations, work };
}
