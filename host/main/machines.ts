/*
 * Connects the given machines to the windows. The list is checked first; a manifest made from it
 * then goes into one RemoteMachineHost, together with the main actor host, the window registry and
 * the clock, and the handlers are registered with that host. In a development build the transition
 * trace also becomes a global.
 */
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { transitionTrace } from "#bridge/shared/state/transition-trace.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { MachineDefinition } from "#host/machines/definition.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { assertProtocolV1Inventory, createRemoteMachineManifest } from "#host/machines/manifest.ts";
import { registerDistributedMachineHandlers } from "#host/machines/remote-host/handlers.ts";
import { RemoteMachineHost } from "#host/machines/remote-host/remote-machine-host.ts";

const log = createLogger("remote_machine_host");

/** Registers the machines with the actor host, and lets windows watch them and send intents. */
export function serveMachines(machines: readonly MachineDefinition[]): void {
  // Comes before the registration, so that a list which throws here leaves no handler behind.
  assertProtocolV1Inventory(machines);
  registerDistributedMachineHandlers(
    new RemoteMachineHost({
      host: mainActorHost,
      manifest: createRemoteMachineManifest(machines),
      windows: windowRegistry,
      clock: defaultClock,
      reportError: (error) => log.error("A window may have missed something:", error),
    }),
  );
  // For the console of a debugger: transitionTrace.dump("app_run").
  if (buildMode() === "development") Object.assign(globalThis, { transitionTrace });
}
