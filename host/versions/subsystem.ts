import type { AppWorker } from "#host/apps/services.ts";
import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/machines/subsystem.ts";
import { VersionPreviewCoordinator } from "./preview/coordinator.ts";
import { registerVersionHandlers } from "./requests/index.ts";
import type { VersionServices } from "./services.ts";

/** The history of an app: listing, previewing and restoring its versions. */
export function createVersionsSubsystem({
  cloud,
}: VersionServices): Subsystem & { previews: AppWorker } {
  const previews = new VersionPreviewCoordinator(cloud);
  return {
    previews,
    machines: [assertLegacyRemoteDefinition(previews.machine)],
    registerHandlers: () => registerVersionHandlers(previews),
  };
}
