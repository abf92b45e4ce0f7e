import { beforeEach } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { temporaryProjects } from "#host/apps/test-support/test-projects.ts";
import type { ChatServices } from "../../records/services.ts";
import { RecordingCloud } from "../../test-support/recording-cloud.ts";
import { registerChatHandlers } from "../index.ts";

/**
 * Registers the handlers for the tests of one file and gives each test an empty database. The other
 * subsystems only note, in `calls`, what is asked of them.
 */
export function startChatTestHost() {
  const projects = temporaryProjects();
  const window = new TestWindow();
  const calls: string[] = [];
  const note = (call: string) => async () => void calls.push(call);
  const hold = (name: string) => () => {
    calls.push(`hold ${name}`);
    return () => void calls.push(`release ${name}`);
  };
  const services = {
    agent: { buildTurnTools: () => ({}), isCodeExplorerReady: () => false },
    cloud: new RecordingCloud(),
    turns: {
      holdAppStreamStarts: hold("app streams"),
      holdAppUnavailable: hold("app"),
      settleAllUserInput: note("settle all questions"),
      assertAppAvailable: () => {},
      holdChatUnavailable: hold("chat"),
      holdChatStreamStarts: hold("streams"),
      settleUserInput: note("settle questions"),
      settleChatActorsForDeletion: note("settle actors"),
      waitForChatActorIdle: note("wait until idle"),
      cancelChatStream: note("cancel streams"),
    },
  } satisfies ChatServices;

  registerChatHandlers(services);
  windowRegistry.ensureRegistered(window);
  beforeEach(() => {
    calls.length = 0;
  });
  return { projects, window, services, calls };
}
