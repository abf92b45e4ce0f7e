/*
 * Gathers the host's GitHub work into one subsystem: long-running operations, their machine,
 * request handlers and a task at start. The machine is taken from the same operations object that
 * is returned, so whoever uses those operations and whoever runs the machine share one instance.
 */
import type { AppServices, BackgroundWork } from "#host/apps/services.ts";
import { registerConnectionFlowStarter } from "#host/cloud/connection-flows/flows.ts";
import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { startGitHubDeviceFlow } from "./account/device-flow.ts";
import { cacheGitHubUserEmail } from "./account/user.ts";
import { createGitHubBackgroundWork } from "./ops/background-work.ts";
import { registerGitHubHandlers } from "./requests/index.ts";

/** The GitHub account, and the repositories that apps are linked to. */
export function createGitHubSubsystem(
  services: Pick<AppServices, "returnToBranch">,
): Subsystem & { operations: BackgroundWork } {
  const operations = createGitHubBackgroundWork(services);
  return {
    operations,
    machines: [assertLegacyRemoteDefinition(operations.machine)],
    registerHandlers() {
      registerConnectionFlowStarter("github", (flow) => void startGitHubDeviceFlow(flow));
      registerGitHubHandlers();
    },
    // The result is dropped, so nobody who starts the subsystem waits for the email.
    start: () => void cacheGitHubUserEmail(),
  };
}
