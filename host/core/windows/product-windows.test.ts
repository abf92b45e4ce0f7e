/*
 * Runs `ProductWindows` against fake windows whose focus, closing and page events are triggered by
 * hand. `opened` collects the windows in the order of their making and keeps those that have
 * closed, so its length tells how many were created, while `product.count` tells how many are
 * open. The deep link gate is the real one over a real queue; the gate for the crash notice does
 * nothing.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { primaryWindowSessionId } from "#bridge/shared/window-sessions.ts";
import { Emitter } from "#host/desktop/emitter.ts";
import type { PageEvents, ShellWindow, WindowEvents } from "#host/desktop/types.ts";
import { ProductWindows, type ReadinessGate } from "./product-windows.ts";
import {
  createReadinessQueue,
  type ReadinessQueue,
  WindowReadinessGate,
} from "./readiness-gate.ts";

/**
 * `focus` and `close` here act as a person would and fire the events, whereas `window.focus` is a
 * mock that merely records that the product called it.
 */
interface OpenWindow {
  window: ShellWindow;
  sessionId: string;
  pageEvents: Emitter<PageEvents>;
  focus(): void;
  close(): void;
}

let opened: OpenWindow[];
/**
 * This and `loadPage` are looked up at the time of the call, so a test can replace them after
 * `product` has been built.
 */
let openWindow: () => Promise<ShellWindow>;
let loadPage: () => Promise<void>;
let product: ProductWindows;
let links: ReadinessQueue<string>;
let followed: string[];

/** A window that a person could focus and close; it renders nothing. */
function createWindow(): ShellWindow {
  const events = new Emitter<WindowEvents>();
  const pageEvents = new Emitter<PageEvents>();
  // The page gets the same id, by which the registry below finds the window that belongs to an
  // endpoint.
  const id = opened.length + 1;
  let isDestroyed = false;
  // Stays true once set: focusing another window does not take the focus from this one.
  let isFocused = false;
  const close = () => {
    // Set before the event, so that a `closed` handler already finds the window destroyed.
    isDestroyed = true;
    events.emit("closed");
  };
  const focus = () => {
    isFocused = true;
    events.emit("focus");
  };
  const window = {
    id,
    on: events.on.bind(events),
    isDestroyed: () => isDestroyed,
    isFocused: () => isFocused,
    isMinimized: () => false,
    show: vi.fn(),
    focus: vi.fn(),
    destroy: close,
    page: {
      id,
      on: pageEvents.on.bind(pageEvents),
      load: () => loadPage(),
      windowOpenPolicy() {},
      redirectFrames() {},
    },
  } as unknown as ShellWindow;
  opened.push({ window, sessionId: "", pageEvents, focus, close });
  return window;
}

beforeEach(() => {
  opened = [];
  openWindow = async () => createWindow();
  loadPage = async () => {};
  followed = [];
  links = createReadinessQueue((link) => void followed.push(link));
  const gate: ReadinessGate = { setTarget() {}, markReady() {}, markNotReady() {} };
  product = new ProductWindows({
    shell: { createWindow: () => openWindow() },
    registry: {
      register(endpoint, sessionId) {
        // The shell is not told the session when it creates a window; registration is where the
        // fake learns it.
        for (const one of opened) if (one.window.page.id === endpoint.id) one.sessionId = sessionId;
      },
      unregister() {},
      setFocused() {},
    },
    deepLinks: new WindowReadinessGate(links),
    crashNotice: gate,
    development: false,
    makerSiteOrigins: [],
    log() {},
    onPageLoaded() {},
    onWindowReady() {},
    onPageGone() {},
  });
});

const sessions = () => opened.map(({ sessionId }) => sessionId);
const chat = { kind: "chat", id: 5 } as const;

test("starting the application again and again opens one window", async () => {
  await product.openOrFocus();
  // Start-up is not over yet, so the request is only noted.
  expect(opened).toEqual([]);
  await Promise.all([product.openInitial(), product.openOrFocus()]);
  await product.openOrFocus();
  expect(sessions()).toEqual([primaryWindowSessionId]);
  // Only the last call focused it: the one beside `openInitial` still fell into start-up.
  expect(opened[0]?.window.focus).toHaveBeenCalledOnce();

  opened[0]?.close();
  // The two calls share one reopening, hence a single further window, which has the retained
  // session.
  await Promise.all([product.openOrFocus(), product.openOrFocus()]);
  expect(sessions()).toEqual([primaryWindowSessionId, primaryWindowSessionId]);
});

test("a start in the background opens a window for whoever asked for one meanwhile", async () => {
  await product.openOrFocus();
  // The request noted above makes this open a window after all.
  await product.skipInitial();
  expect(sessions()).toEqual([primaryWindowSessionId]);
});

test("the last window comes back with its session and what it showed, if need be at the second try", async () => {
  await product.openInitial();
  const sessionId = await product.openEntityInNewWindow(chat);
  opened[0]?.close();
  // Has to close second: only the session of the last open window is retained.
  opened[1]?.close();
  openWindow = () => Promise.reject(new Error("The browser opened no window."));
  // A failed try must leave the retained session in place, or the next one would come up with the
  // primary session.
  await expect(product.openOrFocus()).rejects.toThrow();
  openWindow = async () => createWindow();
  await product.openOrFocus();
  expect(sessions().at(-1)).toBe(sessionId);
  expect(product.initialEntityForSession(sessionId)).toEqual(chat);
});

test("the window that was focused last is the main one, and the newest one after it", async () => {
  await product.openInitial();
  await product.openEntityInNewWindow(chat);
  await product.openEntityInNewWindow(chat);
  opened[0]?.focus();
  expect(product.mainWindow).toBe(opened[0]?.window);
  // None of the remaining windows has been focused, so the newest of them takes over.
  opened[0]?.close();
  expect(product.mainWindow).toBe(opened[2]?.window);
});

test("a link that finds the page crashed waits until it has loaded again", async () => {
  await product.openInitial();
  const { pageEvents } = opened[0]!;
  pageEvents.emit("loaded");
  // Closes the gate, so the link below is held back until the next `loaded`.
  pageEvents.emit("process-gone", { reason: "crashed", exitCode: 5 });
  links.handle("morvint://add-prompt");
  expect(followed).toEqual([]);
  pageEvents.emit("loaded");
  expect(followed).toEqual(["morvint://add-prompt"]);
});

test("the user is at a chat while the window that shows it has the focus", async () => {
  await product.openInitial();
  await product.openEntityInNewWindow(chat);
  opened[0]?.focus();
  // The focused window shows no entity, and the one with the chat has no focus yet.
  expect(product.isUserAtChat(chat.id)).toBe(false);
  opened[1]?.focus();
  expect(product.isUserAtChat(chat.id)).toBe(true);
});

test("a window whose page cannot load is taken back, and a ninth one is refused", async () => {
  await product.openInitial();
  loadPage = async () => {
    throw new Error("no page");
  };
  await expect(product.openEntityInNewWindow(chat)).rejects.toThrow(
    "Failed to open a new window: no page",
  );
  // Only the initial window is left; the failed one no longer counts.
  expect(product.count).toBe(1);
  loadPage = async () => {};
  // All at the same moment: none of them sees the others yet.
  const openings = Array.from({ length: 8 }, () => product.openEntityInNewWindow(chat));
  // One window is open and eight more are asked for: the seventh opening makes 1 + 7 = 8, and the
  // eighth is refused.
  const refused = (await Promise.allSettled(openings)).filter(
    ({ status }) => status === "rejected",
  );
  expect(refused).toMatchObject([{ reason: { message: expect.stringContaining("up to 8 open") } }]);
  expect(product.count).toBe(8);
});
