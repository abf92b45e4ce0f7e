import type { AppWorker } from "#host/apps/services.ts";
import type { Shell } from "#host/desktop/types.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { registerOfficeFileHandlers } from "./documents/requests/index.ts";
import { registerImageGenerationWaitHandler } from "./image-generation/operations.ts";
import { createImageGenerationWorker } from "./image-generation/worker.ts";
import { registerMediaLibraryHandlers } from "./media/requests.ts";
import { registerSkillHandlers } from "./skills/requests.ts";

/** Office documents, skills, generated images and the media library. */
export function createOfficeSubsystem(services: {
  shell: () => Pick<Shell, "openPath">;
}): Subsystem & { imageJobs: AppWorker } {
  const { machine, operations, worker } = createImageGenerationWorker();
  return {
    registerHandlers() {
      registerOfficeFileHandlers();
      registerSkillHandlers();
      registerMediaLibraryHandlers(services.shell);
      registerImageGenerationWaitHandler(operations);
    },
    machines: [machine],
    imageJobs: worker,
  };
}
