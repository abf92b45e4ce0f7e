/*
 * Builds what the chat handlers need in a test: a window, and services that write what they are
 * asked into one shared list. The handlers are registered once per call, while the hooks open and
 * close an in-memory database around each test.
 */
import { afterEach, beforeEach } from "vitest";
import { TestWindow } from "#bridge/host/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { apps, closeDatabase, db, initializeDatabase } from "#host/core/database/index.ts";
import type { ChatServices } from "../records/services.ts";
import { registerChatHandlers } from "./index.ts";

/**
 * Registers the handlers for the tests of one file and gives each test an empty database. The other
 * subsystems only note, in `calls`, what is asked of them.
 */
export function startChatTestHost() {
  const window = new TestWindow();
  const calls: string[] = [];
  const note = (call: string) => async () => void calls.push(call);
  // Taking a hold and releasing it are both noted, so a test can see whether and when it was let
  // go.
  const hold = (name: string) => () => {
    calls.push(`hold ${name}`);
    return () => void calls.push(`release ${name}`);
  };
  // The cleanups are kept by id and not run; a test can call them when it needs to.
  const firstPromptCleanups = new Map<string, () => Promise<void>>();
  const services = {
    operations: {
      // Noted before the work runs, so whatever the work asks of the other services comes later in
      // the list.
      run(request, work) {
        calls.push(request.operation);
        return work();
      },
    },
    currentCommit: async ({ name }) => `commit of ${name}`,
    ensureDefaultChatProject: () =>
      db.insert(apps).values({ name: "Chats", path: "", type: "chat" }).returning().get(),
    firstPrompts: {
      track: (id) => void calls.push(`track ${id}`),
      commit: (id) => void calls.push(`commit ${id}`),
      complete: async (id, cleanup) => void firstPromptCleanups.set(id, cleanup),
    },
    turns: {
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
    initializeDatabase(":memory:");
    // Emptied in place, because the services and the caller share this very array; a new one would
    // leave them with the old.
    calls.length = 0;
  });
  afterEach(closeDatabase);
  return { window, services, calls, firstPromptCleanups };
}
