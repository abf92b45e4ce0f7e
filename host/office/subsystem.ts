/*
 * Puts the office features together for the host. The image generation work is created once, and
 * its parts go to different places: the machine to the subsystem's list, the jobs to the caller,
 * and the operations to the wait handler. No handler is registered until `registerHandlers` is
 * called.
 */
import type { AppServices, BackgroundWork } from "#host/apps/services.ts";
import type { Shell } from "#host/desktop/types.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { emptyOfficeFile, officeKinds } from "./documents/codec/index.ts";
import { registerOfficeFileHandlers } from "./documents/requests/index.ts";
import { registerImageGenerationWaitHandler } from "./image-generation/operations.ts";
import { createImageGenerationWork } from "./image-generation/background-work.ts";
import { registerMediaLibraryHandlers } from "./media/requests.ts";
import { registerSkillHandlers } from "./skills/requests.ts";

/** Office documents, skills, generated images and the media library. */
export function createOfficeSubsystem(services: {
  shell: () => Pick<Shell, "openPath">;
}): Subsystem & { imageJobs: BackgroundWork; newFileContent: AppServices["newFileContent"] } {
  const { machine, operations, work } = createImageGenerationWork();
  return {
    registerHandlers() {
      registerOfficeFileHandlers();
      registerSkillHandlers();
      registerMediaLibraryHandlers(services.shell);
      registerImageGenerationWaitHandler(operations);
    },
    machines: [machine],
    imageJobs: work,
    async newFileContent(path) {
      // Lower case lets an extension in capitals find its kind, and the dot keeps out names that
      // merely end in the same letters.
      const kind = officeKinds.find((each) => path.toLowerCase().endsWith(`.${each}`));
      return kind ? emptyOfficeFile(kind) : "";
    },
  };
}
