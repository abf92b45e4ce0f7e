/*
 * Wires version history into the host. One preview coordinator is made here and shared by the
 * machine registration, the request handlers and the caller, who gets it as `previews`.
 */
import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { VersionPreviewCoordinator } from "./actor/coordinator.ts";
import { leaveHalfVersions } from "./operations/recover-repository.ts";
import { registerVersionHandlers } from "./requests/index.ts";

/** The history of an app: listing, previewing and restoring its versions. */
export function createVersionsSubsystem(): Subsystem & { previews: VersionPreviewCoordinator } {
  const previews = new VersionPreviewCoordinator();
  return {
    previews,
    machines: [assertLegacyRemoteDefinition(previews.machine)],
    registerHandlers: () => registerVersionHandlers(previews),
    // `void` leaves the promise unawaited, so start returns before the recovery has ended.
    start: () => void leaveHalfVersions(),
  };
}
