import type { Subsystem } from "#host/machines/subsystem.ts";
import { registerOfficeFileHandlers } from "./documents/requests/index.ts";
import { imageGenerationMachine } from "./image-generation/definition.ts";
import { registerSkillHandlers } from "./skills/requests.ts";

/** Office documents, skills, and generated images and videos. */
export function createOfficeSubsystem(): Subsystem {
  return {
    registerHandlers() {
      registerOfficeFileHandlers();
      registerSkillHandlers();
    },
    machines: [imageGenerationMachine],
  };
}
