/*
 * Checks how a chat tab passes from one window to another: begin, adopt, acknowledge, then
 * confirmation by the source. One test goes through the request handlers and the shared registry;
 * the others call a fresh coordinator directly. Time is faked throughout, so the waits of one,
 * five and sixty seconds are stepped through exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { WindowRegistry, windowRegistry } from "#bridge/host/window-registry.ts";
import type { ChatTabTransferPayload } from "#bridge/shared/window-sessions.ts";
import { addChatHistory } from "../../database/test-support/fixtures.ts";
import { initializeDatabase } from "../../database/index.ts";
import { ChatTabTransferCoordinator } from "./chat-tab-transfer.ts";
import { registerChatTabTransferHandlers } from "./transfer-requests.ts";

const payload: ChatTabTransferPayload = {
  tabInstanceId: "22222222-2222-4222-8222-222222222222",
  chatId: 1,
  appId: 1,
  presentation: {
    draftInput: "half a thought",
    scrollTop: 0,
    selectedFile: null,
    editorCursor: null,
    stagedDiffFile: null,
    previewHistory: [],
    previewHistoryPosition: 0,
    previewMode: "preview",
    isPreviewOpen: true,
    isChatPanelHidden: false,
    terminalOpen: false,
    selectedComponents: [],
  },
};
const tab = { tabInstanceId: payload.tabInstanceId, chatId: payload.chatId };

let transfers: ChatTabTransferCoordinator;
let source: TestWindow;
beforeEach(() => {
  // Comes before the coordinator is used, so that the timers it starts are fake ones.
  vi.useFakeTimers();
  const registry = new WindowRegistry({ development: false });
  source = new TestWindow();
  // The source needs an endpoint because the coordinator sends it the request to remove its tab.
  // Destinations such as a and b are plain session names, since they are never looked up.
  registry.register(source, "source");
  transfers = new ChatTabTransferCoordinator(registry);
});
afterEach(() => void vi.useRealTimers());

/**
 * The extra fields come last and override the matching ones, which lets a test send a confirmation
 * for the wrong chat.
 */
const confirm = (transferId = "t", more: object = {}) =>
  transfers.confirmSourceRemoval("source", { transferId, ...tab, ...more });

test("windows hand a tab over through the host", async () => {
  addChatHistory(initializeDatabase(":memory:"), { chats: 1, messagesPerChat: 0 });
  registerChatTabTransferHandlers();
  const contracts = windowInfrastructureContracts;
  const transferId = "33333333-3333-4333-8333-333333333333";
  const [from, to] = [new TestWindow(), new TestWindow()];
  const session = windowRegistry.ensureRegistered(from);
  const begin = { transferId, payload, tabs: [tab] };
  await expect(from.request(contracts.beginChatTabTransfer, begin)).rejects.toThrow(
    "The source window does not own this chat tab",
  );
  windowRegistry.setChatTabOwnership(session, [tab]);
  await from.request(contracts.beginChatTabTransfer, begin);
  expect(await to.request(contracts.adoptChatTabTransfer, { transferId })).toEqual(payload);
  // Not awaited yet: it settles once the source confirms, and the source can do so only after it
  // has received the removal event.
  const acknowledged = to.request(contracts.acknowledgeChatTabTransfer, { transferId });
  await vi.waitFor(() =>
    expect(from.received("window:chat-tab-transfer-remove-source")).toEqual([
      { transferId, ...tab },
    ]),
  );
  await from.request(contracts.confirmSourceChatTabRemoval, { transferId, ...tab });
  await acknowledged;
  expect(windowRegistry.findWindowsOwningChat(1)).toEqual([]);
});

test("an adoption may arrive a little before its begin, but not without one", async () => {
  // Nothing has begun, so this waits up to 1,000 ms. The begin at 200 ms wakes it.
  const early = transfers.adopt("a", "t");
  await vi.advanceTimersByTimeAsync(200);
  transfers.begin("t", "source", payload);
  expect(await early).toBe(payload);

  const missing = transfers.adopt("a", "never");
  // The expectation is attached before time moves on, so the rejection has a handler when it
  // comes.
  const refused = expect(missing).rejects.toMatchObject({ kind: "not_found" });
  await vi.advanceTimersByTimeAsync(1_000);
  await refused;
});

test("one window adopts; it may give up, and then another may", async () => {
  transfers.begin("t", "source", payload);
  await expect(transfers.adopt("source", "t")).rejects.toMatchObject({ kind: "validation" });
  await transfers.adopt("a", "t");
  // Adopting again from the same window succeeds, so a repeated request does no harm.
  await transfers.adopt("a", "t");
  await expect(transfers.adopt("b", "t")).rejects.toMatchObject({ kind: "conflict" });
  await expect(transfers.acknowledge("b", "t")).rejects.toMatchObject({ kind: "precondition" });
  expect(() => transfers.begin("t2", "source", payload)).toThrow(
    "This tab is already being transferred",
  );
  // The order counts: b does not hold the tab and gets false, then a gives it up and gets true,
  // which frees it for b.
  expect([transfers.reject("b", "t"), transfers.reject("a", "t")]).toEqual([false, true]);
  expect(await transfers.adopt("b", "t")).toBe(payload);
});

test("a second drag of a tab replaces the first, and offers expire", async () => {
  transfers.begin("t", "source", payload);
  transfers.begin("t2", "source", payload);
  // The second begin has dropped t, so this adoption waits its full second for a begin that does
  // not come.
  const replaced = expect(transfers.adopt("a", "t")).rejects.toThrow("missing or expired");
  await vi.advanceTimersByTimeAsync(1_000);
  await replaced;
  // Adds 99 offers to the remaining t2, which makes 100, the most that may be pending. Different
  // sources keep them from replacing each other.
  for (let n = 1; n < 100; n++) transfers.begin(`other ${n}`, `source ${n}`, payload);
  expect(() => transfers.begin("one more", "b", payload)).toThrow(
    "Too many tab transfers are pending",
  );
  await vi.advanceTimersByTimeAsync(60_000);
  expect(() => transfers.begin("one more", "b", payload)).not.toThrow();
});

test("the source confirms what it removed; a late answer still counts", async () => {
  transfers.begin("t", "source", payload);
  await transfers.adopt("a", "t");
  // The source may not confirm before the destination has acknowledged, even when the tab matches.
  expect(() => confirm()).toThrow("does not match");
  // Both calls share one pending removal, so the source is asked once and both fail together when
  // it stays silent.
  const unanswered = [transfers.acknowledge("a", "t"), transfers.acknowledge("a", "t")];
  const outcomes = Promise.allSettled(unanswered);
  expect(source.received("window:chat-tab-transfer-remove-source")).toHaveLength(1);
  expect(transfers.reject("a", "t")).toBe(false);
  expect(() => confirm("t", { chatId: 2 })).toThrow("does not match");
  await vi.advanceTimersByTimeAsync(5_000);
  for (const { status } of await outcomes) expect(status).toBe("rejected");
  // The missed receipt at 5 s restarted the lifetime of 60 s, so the transfer lasts until 65 s.
  // This stops at 64 s, where a confirmation is still accepted once and then removes the transfer.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(() => confirm()).not.toThrow();
  expect(() => confirm()).toThrow("missing or expired");
});

test("a source that cannot be reached leaves the tab with its new window to try again", async () => {
  transfers.begin("t", "source", payload);
  await transfers.adopt("a", "t");
  // Fails the first send only; the second goes through to the real method.
  const send = vi.spyOn(source, "send").mockImplementationOnce(() => {
    throw new Error("gone");
  });
  await expect(transfers.acknowledge("a", "t")).rejects.toThrow("could not remove");
  const acknowledged = transfers.acknowledge("a", "t");
  // Holds without awaiting, because acknowledge runs as far as the send before it returns its
  // promise.
  expect(send).toHaveBeenCalledTimes(2);
  confirm();
  await acknowledged;
});
