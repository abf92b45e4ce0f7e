/*
 * Runs the window requests against the real registry, fanouts and an in-memory database, with test
 * windows in place of real ones. Requests go in through a test window and come out as answers, as
 * events that window received, or as calls on the controller double. The registry, the
 * invalidation bus and the database are shared by the whole file, so the hooks reset the doubles
 * and destroy the windows between tests.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { appOutputFanout, chatChunkFanout } from "#bridge/host/payload-fanout.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import type { EntityRef } from "#bridge/shared/window-sessions.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { addChatHistory } from "../../database/test-support/fixtures.ts";
import { initializeDatabase } from "../../database/index.ts";
import { setWindowInfrastructure, type WindowProductController } from "../window-infrastructure.ts";
import { registerWindowInfrastructureHandlers } from "./index.ts";

const contracts = windowInfrastructureContracts;
const newSession = "11111111-1111-4111-8111-111111111111";
const chat: EntityRef = { kind: "chat", id: 2 };

const focused: number[] = [];
/**
 * Has just the members that bringing up a window needs here, hence the cast. Focusing records the
 * page id, so a test can check which windows came up and in what order.
 */
const shellWindow = (page: TestWindow) =>
  ({
    page,
    isMinimized: () => false,
    show: () => {},
    focus: () => void focused.push(page.id),
  }) as unknown as ShellWindow;

let windows: TestWindow[] = [];
let remembered: EntityRef | undefined;
let isMultiWindowEnabled = true;

addChatHistory(initializeDatabase(":memory:"), { chats: 2, messagesPerChat: 1 });
registerWindowInfrastructureHandlers({
  openWindows: () => windows.map(shellWindow),
  isMultiWindowEnabled: () => isMultiWindowEnabled,
  loadChatBacklog: async () => ({ messages: [] }),
  findOpenQuestion: () => null,
});
const openEntityInNewWindow = vi.fn(async (_entity: EntityRef) => newSession);
const controller: WindowProductController = {
  openEntityInNewWindow,
  initialEntityForSession: () => remembered,
  // Keeps the first visible entity and ignores the session, so one variable stands for what every
  // window remembers. An empty list sets it back to undefined.
  setVisibleEntities: (_session, [entity]) => void (remembered = entity),
  isUserAtChat: () => false,
  mayMigrateLegacyChatTabSession: () => false,
  restorableWindowSessionIds: () => [newSession],
};

/**
 * Registers the window at once, so it counts as live before it has made a request of its own.
 */
const open = () => {
  const window = new TestWindow();
  windows.push(window);
  return { window, session: windowRegistry.ensureRegistered(window) };
};

beforeEach(() => {
  focused.length = 0;
  remembered = undefined;
  isMultiWindowEnabled = true;
  setWindowInfrastructure(controller);
});
afterEach(() => {
  for (const window of windows) window.destroy();
  windows = [];
  vi.clearAllMocks();
});

describe("a page that has loaded", () => {
  test("learns its session, what it missed and what to show", async () => {
    // The expected epoch of 1 relies on this being the first publication on the shared bus in this
    // file. A page that last saw epoch 0 has therefore missed exactly this one.
    queryInvalidationBus.publish([{ family: "apps" }]);
    // Made without open, so the bootstrap request itself has to give this window its session.
    const window = new TestWindow();
    windows.push(window);
    remembered = chat;
    const answer = await window.request(contracts.bootstrap, { lastSeenQueryInvalidationEpoch: 0 });
    expect(answer).toEqual({
      windowSessionId: windowRegistry.sessionForWebContents(window.id),
      currentQueryInvalidationEpoch: 1,
      missedInvalidations: [{ epoch: 1, scopes: [{ family: "apps" }] }],
      recoveryScopes: [],
      initialEntity: chat,
      initialChatAppId: 1,
      mayMigrateLegacyChatTabSession: false,
      restorableWindowSessionIds: [newSession],
    });
  });

  test("does not open what was deleted", async () => {
    const { window } = open();
    // The fixtures hold no app 99, so this stands for an entity that was deleted while a window
    // still pointed to it.
    await window.request(contracts.setVisibleEntities, [{ kind: "app", id: 99 }]);
    expect(await window.request(contracts.bootstrap, {})).not.toHaveProperty("initialEntity");
    expect(remembered).toBeUndefined();
  });
});

describe("a chat comes up", () => {
  // Each call opens one more window to ask from, which also raises the number of live windows by
  // one.
  const focusChat = () => open().window.request(contracts.focusChat, { chatId: 2 });

  test("in the window that shows it, else in the one with its tab", async () => {
    // With nobody showing chat 2, the window that owns its tab is chosen. Once the other window
    // shows it, showing wins over owning, although the tab has not moved.
    const [owning, showing] = [open(), open()];
    const tab = { chatId: 2, tabInstanceId: newSession };
    await owning.window.request(contracts.setChatTabOwnership, [tab]);
    expect(await focusChat()).toEqual({ windowSessionId: owning.session });
    await showing.window.request(contracts.setVisibleEntities, [chat]);
    expect(await focusChat()).toEqual({ windowSessionId: showing.session });
    expect(focused).toEqual([owning.window.id, showing.window.id]);
    expect(showing.window.received("window:navigate-to-chat")).toEqual([{ chatId: 2, appId: 1 }]);
  });

  test("in a new window when none has it, or the one that had it is gone", async () => {
    // This window matters: together with the one that asks it makes two live windows. With a
    // single live window, the chat would be opened there instead of in a new one.
    open();
    expect(await focusChat()).toEqual({ windowSessionId: newSession });
    const { window, session } = open();
    await window.request(contracts.setVisibleEntities, [chat]);
    // The shell no longer lists the window, but the registry still has its session. The search
    // therefore picks it, finds nothing to bring up, unregisters it and falls back to a new
    // window.
    windows = windows.filter((one) => one !== window);
    expect(await focusChat()).toEqual({ windowSessionId: newSession });
    expect(openEntityInNewWindow.mock.calls).toEqual([[chat], [chat]]);
    expect(windowRegistry.endpointForSession(session)).toBeUndefined();
  });

  test("in an open window when there may be only one", async () => {
    // Two windows are live when the chat is asked for, and neither shows or owns it. The answer is
    // the first one, not the one that asked.
    isMultiWindowEnabled = false;
    const { session } = open();
    expect(await focusChat()).toEqual({ windowSessionId: session });
  });
});

test.each<[EntityRef, string]>([
  [{ kind: "app", id: 99 }, "App not found"],
  [{ kind: "chat", id: 99 }, "Chat not found"],
])("no window opens for %o", async (entity, message) => {
  // The entity is looked up before the controller is called, so a missing one leaves the
  // controller untouched.
  await expect(open().window.request(contracts.openEntityInNewWindow, entity)).rejects.toThrow(
    message,
  );
  expect(openEntityInNewWindow).not.toHaveBeenCalled();
});

test("a window follows a chat from its present state on, and an app from now on", async () => {
  const { window } = open();
  const interest = { kind: "chat-chunk", chatId: 2 } as const;
  await window.request(contracts.attachInterest, interest);
  // Sent between attaching and detaching, so it arrives after the backlog; the chunk with number 2
  // is sent after detaching and must not appear.
  chatChunkFanout.sendImmediate(interest, { chatId: 2, chunkSeq: 1 });
  await window.request(contracts.detachInterest, interest);
  chatChunkFanout.sendImmediate(interest, { chatId: 2, chunkSeq: 2 });
  expect(window.received("chat:response:chunk")).toEqual([
    {
      chatId: 2,
      invocationRef: {
        kind: "chat-stream",
        entityKey: 2,
        operationId: `window-bootstrap:${window.id}`,
      },
      messages: [],
    },
    { chatId: 2, chunkSeq: 1 },
  ]);

  // No question is open in this setup, so attaching sends nothing first and the flushed line is
  // the whole output, as one batch of one event.
  await window.request(contracts.attachInterest, { kind: "app-output", appId: 1 });
  const line = { type: "stdout", message: "ready", appId: 1 } as const;
  appOutputFanout.terminalFlush({ kind: "app-output", appId: 1 }, line);
  expect(window.received("app:output-batch")).toEqual([[line]]);
});
