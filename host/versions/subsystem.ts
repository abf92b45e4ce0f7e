import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/machines/subsystem.ts";
import { versionPreviewMachine } from "./preview/definition.ts";

/** The history of an app: listing, previewing and restoring its versions. */
export function createVersionsSubsystem(): Subsystem {
  return { machines: [assertLegacyRemoteDefinition(versionPreviewMachine)] };
}
