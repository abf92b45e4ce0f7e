/*
 * Exercises the window registry and the broadcasts with window doubles in place of real windows.
 * All but the last test build their own registry through `registryOf`, so records and focus counts
 * of one test can't reach another. The last one works on the shared `windowRegistry` and must
 * destroy its windows before it can broadcast to nobody. Sessions have short names, and their
 * order in the array matters: it is the order of registration, which decides between windows with
 * equal focus.
 */
import { expect, test, vi } from "vitest";
import type { EntityRef } from "#bridge/shared/window-sessions.ts";
import { broadcastFromSender, broadcastToWindows, safeSend } from "./broadcast.ts";
import { TestWindow } from "./test-support/test-doubles.ts";
import {
  type PresentationRequest,
  WindowRegistry,
  type WindowRegistryOptions,
  windowRegistry,
} from "./window-registry.ts";

const chat: EntityRef = { kind: "chat", id: 12 };

/** A registry with one window for each session id, in their order. */
function registryOf(sessions: string[], options: Partial<WindowRegistryOptions> = {}) {
  const registry = new WindowRegistry({ development: false, ...options });
  const windows = sessions.map((session) => {
    const window = new TestWindow();
    registry.register(window, session);
    return window;
  });
  return { registry, windows };
}

test("a session names one window, and a window has one session", () => {
  const { registry, windows } = registryOf(["a"]);
  const [first] = windows;
  // `register` first unregisters the holder of "a", which is the one call expected. It then does
  // the same for the new endpoint, but that has no record yet, so the listener hears nothing of
  // it.
  const unregistered = vi.fn<(endpointId: number) => void>();
  registry.onUnregister(unregistered);
  const second = new TestWindow();
  registry.register(second, "a");
  expect(unregistered.mock.calls).toEqual([[first?.id]]);
  expect(registry.endpointForSession("a")).toBe(second);
  // A window that registers again loses its old record, and "a" goes with it. Otherwise "a" would
  // still lead to a window that now answers to "b".
  registry.register(second, "b");
  expect(registry.endpointForSession("a")).toBeUndefined();
  expect(registry.ensureRegistered(second)).toBe("b");
});

test("a destroyed window is gone at once, and its listeners receive it once", () => {
  const { registry, windows } = registryOf(["a", "b"]);
  const unregistered = vi.fn<(endpointId: number) => void>();
  registry.onUnregister(unregistered);
  // Without a notice, the window leaves the registry only when `liveEndpoints` finds
  // `isDestroyed()` true. That already tells the listener, so the second `destroy` must not tell
  // it again.
  windows[0]?.destroy({ silently: true });
  expect(registry.liveEndpoints()).toEqual([windows[1]]);
  windows[0]?.destroy();
  windows[1]?.destroy();
  expect(unregistered.mock.calls).toEqual(windows.map(({ id }) => [id]));
});

test("windows that show a chat are listed by their latest focus", () => {
  const { registry } = registryOf(["a", "b", "c", "d", "e"]);
  for (const session of ["a", "b", "d", "e"]) registry.setVisibleEntities(session, [chat]);
  // The counter gives b 1, c 2, e 3 and then b 4. Windows a and d stay at 0 and keep their order
  // of registration, because the sort is stable. Window c is more recent than both, but doesn't
  // show the chat.
  for (const session of ["b", "c", "e", "b"]) registry.setFocused(session);
  expect(registry.findWindowsShowing(chat)).toEqual(["b", "e", "a", "d"]);
});

test("a tab can be moved only by the window that owns it", () => {
  const { registry } = registryOf(["a", "b"]);
  const tab = { chatId: 12, tabInstanceId: "t" };
  // A window has one tab for each chat id, so of these two the later, "t", replaces "older".
  registry.setChatTabOwnership("a", [{ chatId: 12, tabInstanceId: "older" }, tab]);
  // Window b doesn't own the tab, so its list is refused as a whole and must leave no trace in its
  // record.
  expect(registry.refreshChatTabOwnershipForTransfer("b", [tab], 12, "t")).toBe(false);
  expect(registry.findWindowsOwningChat(12)).toEqual(["a"]);
  const tabs = [tab, { chatId: 13, tabInstanceId: "u" }];
  expect(registry.refreshChatTabOwnershipForTransfer("a", tabs, 12, "t")).toBe(true);
  // The instance id has to match as well: a late removal of "older" leaves "t" in place.
  registry.removeOwnedChatTab("a", 12, "older");
  expect(registry.ownsChatTab("a", 12, "t")).toBe(true);
  registry.removeOwnedChatTab("a", 12, "t");
  expect(registry.findWindowsOwningChat(12)).toEqual([]);
  expect(registry.findWindowsOwningChat(13)).toEqual(["a"]);
});

// Window b shows the chat, c has the focus and a has neither. A live initiator comes before both,
// except for an important completion, which goes to no window whoever started it. Toasts and
// navigation without a live initiator go nowhere, while the other effects try a window that shows
// the entity and then the focused one: app 1 is shown nowhere, so c gets it.
test.each<[PresentationRequest, string | undefined]>([
  [{ effect: "important-completion", initiatorWindowSessionId: "a" }, undefined],
  [{ effect: "navigation", entity: chat }, undefined],
  [{ effect: "navigation", initiatorWindowSessionId: "a" }, "a"],
  [{ effect: "operation-toast", initiatorWindowSessionId: "closed" }, undefined],
  [{ effect: "user-input", initiatorWindowSessionId: "c", entity: chat }, "c"],
  [{ effect: "user-input", entity: chat }, "b"],
  [{ effect: "ordinary", entity: { kind: "app", id: 1 } }, "c"],
])("with several windows %o goes to %s", (request, expected) => {
  const { registry } = registryOf(["a", "b", "c"]);
  registry.setVisibleEntities("b", [chat]);
  registry.setFocused("c");
  expect(registry.routePresentation(request)).toBe(expected);
});

test("a single window receives everything; development builds tell what would differ", () => {
  const onSingleWindowDivergence = vi.fn<() => void>();
  const { registry } = registryOf(["a"], { development: true, onSingleWindowDivergence });
  const request: PresentationRequest = { effect: "important-completion" };
  expect(registry.routePresentation(request)).toBe("a");
  // The rules for several windows give `undefined` here, and the only window gets the request all
  // the same. That difference is what is reported.
  expect(onSingleWindowDivergence).toHaveBeenCalledWith(request, "a", undefined);
  expect(registryOf([]).registry.routePresentation(request)).toBeUndefined();
  // A window that never had the focus is no fallback, so two fresh ones leave the request without
  // a target.
  expect(registryOf(["a", "b"]).registry.routePresentation({ effect: "ordinary" })).toBeUndefined();
});

test("an event reaches all windows, or only the stand-in that asked", () => {
  // `asking` is left unregistered on purpose: it must still receive its own event, and once only.
  const [known, asking, crashed] = [new TestWindow(), new TestWindow(), new TestWindow()];
  for (const window of [known, crashed]) windowRegistry.ensureRegistered(window);
  crashed.crashed = true;
  broadcastFromSender(asking, "news", 1);
  expect([known, asking, crashed].map((each) => each.received("news"))).toEqual([[1], [1], []]);

  const send = vi.fn<(channel: string, payload: unknown) => void>();
  // This sender has neither an `id` nor `on`, so it can't be registered as a window. The event
  // goes to it alone, and `known` still has just the first one.
  broadcastFromSender({ isDestroyed: () => false, isCrashed: () => false, send }, "news", 2);
  expect(send.mock.calls).toEqual([["news", 2]]);
  expect(known.received("news")).toEqual([1]);

  for (const window of [known, asking, crashed]) window.destroy();
  expect(() => broadcastToWindows("news", 3)).not.toThrow();
  const failing = { isDestroyed: () => false, isCrashed: () => false, send: () => known.send("x") };
  expect(() => safeSend(failing, "news", 4)).not.toThrow();
});
