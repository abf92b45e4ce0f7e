import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { temporaryProjects } from "#host/apps/test-support/test-projects.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { createChatSubsystem } from "../../subsystem.ts";

/** Sets the subsystem up alone for the tests of one file, and gives each test an empty database. */
export function startChatTestHost() {
  const projects = temporaryProjects();
  const window = new TestWindow();
  const chat = createChatSubsystem({
    agent: { buildTurnTools: () => ({}) },
    returnToBranch: async () => {},
  });
  chat.registerHandlers?.();
  for (const machine of chat.machines ?? []) mainActorHost.register(machine);
  windowRegistry.ensureRegistered(window);
  return { projects, window };
}
