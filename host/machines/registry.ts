/*
 * Gathers the machines offered to windows and builds the one remote host that serves them, as a
 * side effect of loading the module. The same list feeds the inventory check and the manifest, so
 * a machine added to it reaches both.
 */
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { transitionTrace } from "#bridge/shared/state/transition-trace.ts";
import { planHandoffMachine } from "#host/chat/plan-handoff/definition.ts";
import { chatStreamMachine } from "#host/chat/turns/definition.ts";
import { buildMode } from "#host/core/build-mode.ts";
import { createLogger } from "#host/core/logging.ts";
import { gitHubOpsMachine } from "#host/git/github-ops/definition.ts";
import { versionPreviewMachine } from "#host/git/version-preview/definition.ts";
import { imageGenerationMachine } from "#host/office/image-generation/definition.ts";
import { appRunMachine } from "#host/runner/app-run/definition.ts";
import type { MachineDefinition } from "./definition.ts";
import { mainActorHost } from "./main-actor-host.ts";
import {
  assertLegacyRemoteDefinition,
  assertProtocolV1Inventory,
  createRemoteMachineManifest,
} from "./manifest.ts";
import { RemoteMachineHost } from "./remote-host/remote-machine-host.ts";

/** Every machine that the host runs for its windows. */
export const mainHostedMachines: readonly MachineDefinition[] = [
  appRunMachine,
  assertLegacyRemoteDefinition(chatStreamMachine),
  assertLegacyRemoteDefinition(gitHubOpsMachine),
  imageGenerationMachine,
  assertLegacyRemoteDefinition(planHandoffMachine),
  assertLegacyRemoteDefinition(versionPreviewMachine),
];
// Runs at load time and before the host is built: if it throws, the module fails to load and no
// `remoteMachineHost` is exported.
assertProtocolV1Inventory(mainHostedMachines);

const log = createLogger("remote_machine_host");

export const remoteMachineHost = new RemoteMachineHost({
  host: mainActorHost,
  manifest: createRemoteMachineManifest(mainHostedMachines),
  windows: windowRegistry,
  clock: defaultClock,
  // Failures end in the log here, as this callback has no request to answer.
  reportError: (error) => log.error("A window may have missed something:", error),
});

// For the console of a debugger: transitionTrace.dump("app_run").
if (buildMode() === "development") Object.assign(globalThis, { transitionTrace });
