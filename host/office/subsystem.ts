import type { Subsystem } from "#host/machines/subsystem.ts";
import { imageGenerationMachine } from "./image-generation/definition.ts";

/** Office documents, skills, and generated images and videos. */
export function createOfficeSubsystem(): Subsystem {
  return { machines: [imageGenerationMachine] };
}
