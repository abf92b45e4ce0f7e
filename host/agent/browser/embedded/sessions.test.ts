/*
 * Tests BrowserSessions against a hand-made view and window. The fakes keep the listeners that the
 * sessions register, so a test can set off a press or a refused download itself. The first test
 * also takes the request guard out of the view's options and asks it directly, while a faked clock
 * decides how long a press counts.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EmbeddedView, MayRequest, WindowEndpoint } from "#host/desktop/types.ts";
import { BrowserSessions } from "./sessions.ts";

// Only Date is faked, as the guard compares times and sets no timer.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

test("the agent may not follow where a page has led the user in his own network", async () => {
  const listeners = new Map<string, () => void>();
  const on = (name: string, listener: () => void) => {
    listeners.set(name, listener);
    return () => {};
  };
  const view = {
    id: "1",
    on,
    url: () => "",
    load: async () => {},
  } as Partial<EmbeddedView> as EmbeddedView;
  let mayRequest: MayRequest = async () => false;
  const sessions = new BrowserSessions(async (options) => {
    // The guard is private to the sessions and comes out only here, when they ask for a view of
    // the work profile.
    mayRequest = options.mayRequest ?? mayRequest;
    return view;
  });
  const window = { isDestroyed: () => false, on } as Partial<WindowEndpoint> as WindowEndpoint;
  await sessions.ensureWindowWorkSession(window);

  const router = "http://192.168.1.1/";
  const mayOpen = (url: string) => mayRequest({ url, isDocument: true, isPage: true });
  expect(await mayOpen(router)).toBe(false);
  listeners.get("pressed-by-user")?.();
  expect(await Promise.all([router, "http://1.1.1.1/"].map(mayOpen))).toEqual([true, true]);
  // A press counts for one second. Two seconds later the router passes only because its host was
  // noted during the press.
  vi.setSystemTime(Date.now() + 2_000);
  expect(await mayOpen(router)).toBe(true);

  const isForAgent = (url: string) => sessions.isForAgent(url, 1);
  // Both hosts were noted, but for the agent only entered addresses count, so the router stays
  // closed until noteEnteredAddress.
  expect(await Promise.all([router, "http://1.1.1.1/"].map(isForAgent))).toEqual([false, true]);
  sessions.noteEnteredAddress(router);
  expect(await isForAgent(router)).toBe(true);
});

test("a user who clicks on a download learns that this browser keeps none", async () => {
  const refuse: ((name: string) => void)[] = [];
  const on = (name: string, listener: (name: string) => void) => {
    if (name === "download-refused") refuse.push(listener);
    return () => {};
  };
  const view = { id: "1", on, load: async () => {} } as Partial<EmbeddedView> as EmbeddedView;
  const send = vi.fn<WindowEndpoint["send"]>();
  const isNot = () => false;
  const endpoint = { isDestroyed: isNot, isCrashed: isNot, on, send } as Partial<WindowEndpoint>;
  await new BrowserSessions(async () => view).ensureWindowWorkSession(endpoint as WindowEndpoint);
  refuse[0]?.("marks.csv");
  const message = "marks.csv is a download, and this browser keeps none.";
  expect(send).toHaveBeenCalledWith("toast:error", { message });
});
