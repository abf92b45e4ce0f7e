/*
 * Sends sequences of events to a `PreviewIframeManager` and checks the state that results, the
 * messages that reach the page, and the atoms that change. `openFrame` makes a new store and
 * manager at each call, so no case sees what another has left behind, and gives app 1 a page that
 * merely records its messages. No real frame takes part: loads, reports of the page and new frames
 * are events like the others. The state can be read right after sending, except for errors
 * reported through `errors`, which come a microtask later.
 */
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import type { HistoryEffect, PanelMessage } from "#bridge/shared/preview-page/messages.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { recordingStartPath } from "../paths.ts";
import { visualEditingComponentAtom } from "../state.ts";
import { PreviewIframeManager } from "./manager.ts";
import { type PreviewIframeEvent as Event, resolveIframeSrc } from "./state.ts";

const origin = "http://localhost:42101/";
const at = (path: string) => origin + path;
const go = (path: string): Event => ({ type: "NAVIGATE", url: at(path) });
const back: Event = { type: "GO_BACK" };
const replaced: Event = { type: "IFRAME_REPLACED" };
/**
 * A full page load as the page itself reports it; `historyEffect` says whether it added an entry,
 * replaced one or moved among them.
 */
const loaded = (path: string, historyEffect: HistoryEffect): Event => ({
  type: "NAVIGATED_IN_APP",
  kind: "documentLoad",
  url: at(path),
  historyEffect,
});
/**
 * Position 9 lies beyond the two entries and is limited to 1, so the tab opens at "/b".
 */
const restored: Event = {
  type: "RESTORE_PRESENTATION",
  history: [at("a"), at("b")],
  position: 9,
  preserveHistoryOnNextReplacement: true,
};

function openFrame(...events: Event[]) {
  const store = createStore();
  const manager = new PreviewIframeManager(store);
  const posted: PanelMessage[] = [];
  manager.attach(1, () => ({ postMessage: (message: PanelMessage) => void posted.push(message) }));
  const send = (...more: Event[]) => more.forEach((event) => manager.send(1, event));
  // Every case starts with the history [/] at position 0. This first address does not raise
  // `iframeEpoch`, so the counts of new frames below start from 0.
  send({ type: "APP_URL_CHANGED", url: origin }, ...events);
  return { store, manager, posted, send, state: () => manager.getSnapshot(1) };
}

// The expected text lists the paths with the current one in brackets. In the first row, [/, /a,
// /b] is at position 2; going back twice leads to 0, and "/c" then cuts off both entries ahead. In
// the row of the router's calls, `pushState` to the same address does add an entry, giving [/, /],
// and `replaceState` then changes the second one.
test.each<[string, Event[], string]>([
  ["going somewhere drops the entries ahead", [go("a"), go("b"), back, back, go("c")], "/ [/c]"],
  ["the page's report of a chosen address", [go("a"), back, loaded("", "push")], "[/] /a"],
  ["moves beyond both ends", [go("a"), { type: "GO_FORWARD" }, back, back], "[/] /a"],
  ["a redirect", [go("a"), loaded("login", "replace")], "/ [/login]"],
  [
    "a traversal",
    [go("a"), go("b"), loaded("x", "traverse"), loaded("a", "traverse")],
    "/ [/a] /b",
  ],
  [
    "the router's own calls",
    [
      { type: "NAVIGATED_IN_APP", kind: "pushState", url: origin },
      { type: "NAVIGATED_IN_APP", kind: "replaceState", url: at("a") },
    ],
    "/ [/a]",
  ],
  ["a restored tab", [restored, replaced, { type: "APP_URL_CHANGED", url: origin }], "/a [/b]"],
  ["a second new frame after it", [restored, replaced, replaced], "[/b]"],
  ["another port", [go("a"), { type: "APP_URL_CHANGED", url: "http://localhost:1/" }], "[/]"],
])("history after %s", (_, events, expected) => {
  const { history, position, currentUrl } = openFrame(...events).state();
  const paths = history.map((url) => new URL(url).pathname);
  expect(paths.with(position, `[${paths[position]}]`).join(" ")).toBe(expected);
  // Position and address are stored separately, so each row also checks that they agree.
  expect(currentUrl).toBe(history[position]);
});

test("a long history keeps its newest entries, and a new frame opens the current one", () => {
  // With the start page there are 151 addresses. The oldest 51 go, which are the start page and
  // "0" to "49", so "50" comes first and "149" is at position 99.
  const state = openFrame(...Array.from({ length: 150 }, (_, n) => go(String(n)))).state();
  expect([state.history[0], state.position]).toEqual([at("50"), 99]);
  expect(resolveIframeSrc(state, origin)).toBe(at("149"));
  // After a change of port the remembered address would lead to the former server, so the app's
  // own address wins.
  expect(resolveIframeSrc(state, "http://localhost:1/")).toBe("http://localhost:1/");
});

// Only the pathname decides whether the page is still the chosen one: "a#/" and "a?sort=1" both
// have "/a", while "b" makes the page itself the source of the address, and no start is expected.
test.each<[string, string, string | undefined]>([
  ["a#/", "pushState", "/a#/"],
  ["a?sort=1", "replaceState", "/a?sort=1"],
  ["b", "pushState", undefined],
])("a recording starts at the chosen page, also as %s after a %s", (path, kind, start) => {
  const event = { type: "NAVIGATED_IN_APP", kind, url: at(path) } as Event;
  expect(recordingStartPath(openFrame(go("a"), event).state(), origin)).toBe(start);
});

const pageError: Event = { type: "IFRAME_ERROR", source: "preview-app", message: "page" };
const stuck: Event = { type: "IFRAME_ERROR", source: "stuck-page", message: "stuck" };
const syncError: Event = { type: "SYNC_ERROR", message: "sync" };

// In the second row the sync error is ignored because a page error is already shown, so its
// recovery finds nothing of its own to clear. In the last row a reload removes the error.
test.each<[Event[], string | undefined]>([
  [[syncError, pageError], "page"],
  [[pageError, syncError, { type: "SYNC_RECOVERED" }], "page"],
  [[syncError, { type: "SYNC_RECOVERED" }], undefined],
  [[pageError, { type: "RELOAD_REQUESTED" }], undefined],
])("a sync error gives way to any other, case %#", (events, message) => {
  expect(openFrame(...events).state().error?.message).toBe(message);
});

test("the error of a page goes when the app shows another one", () => {
  const shows = (path: string): Event => ({
    type: "NAVIGATED_IN_APP",
    kind: "pushState",
    url: at(path),
  });
  // The frame is first brought to "/a", so that the next report can be compared with it.
  const errorAfter = (...events: Event[]) =>
    openFrame(shows("a"), ...events).state().error?.message;
  expect(errorAfter(pageError, shows("a?sort=1"))).toBe("page");
  expect(errorAfter(pageError, shows("b"))).toBeUndefined();
  // A sync error does not belong to a page, so moving to another one leaves it in place.
  expect(errorAfter(syncError, shows("b"))).toBe("sync");
});

// The number is the count of new frames that the update has caused. Where it is 0, the error has
// gone all the same, because a page that takes updates clears its own error.
test.each<[string, Event[], number]>([
  ["says nothing", [], 1],
  ["takes updates", [{ type: "PAGE_TAKES_UPDATES" }], 0],
  ["has failed since", [{ type: "PAGE_TAKES_UPDATES" }, { type: "PAGE_NEEDS_RELOAD" }], 1],
  ["is another one by now", [{ type: "PAGE_TAKES_UPDATES" }, { type: "IFRAME_LOADED" }], 1],
  ["is stuck", [{ type: "PAGE_TAKES_UPDATES" }, stuck], 1],
])("a changed app is loaded anew when its page %s", (_, events, reloads) => {
  const { iframeEpoch, error } = openFrame(pageError, ...events, { type: "APP_UPDATED" }).state();
  expect([iframeEpoch, error]).toEqual([reloads, undefined]);
});

// The flag is set by whatever announces a new page for the app's sake, and cleared by a load or by
// the user's own reload. In the row with the error, a page without our scripts comes in between;
// it leaves the flag alone, so the page after it still gets the fields.
test.each<[string, Event[], boolean]>([
  ["after a change of the app", [{ type: "APP_UPDATED" }], true],
  ["after an answer", [{ type: "APP_CHANGED" }], true],
  ["of a new server", [{ type: "APP_RENEWED" }, { type: "IFRAME_REPLACED" }], true],
  ["after visual edits", [{ type: "EDITS_ENDED" }, { type: "IFRAME_REPLACED" }], true],
  ["after a look at another app", [{ type: "IFRAME_LOADED" }, { type: "IFRAME_REPLACED" }], true],
  ["when its user reloads it", [{ type: "APP_RENEWED" }, { type: "RELOAD_REQUESTED" }], false],
  ["behind an error", [{ type: "APP_CHANGED" }, { type: "SILENT_PAGE_LOADED" }], true],
  ["later", [{ type: "APP_UPDATED" }, { type: "IFRAME_LOADED" }], false],
])("the next page keeps what was typed: %s", (_, events, keepsFields) => {
  expect(openFrame(...events).state().keepsFields).toBe(keepsFields);
});

test("only the first reload after an update is for that", () => {
  const { manager, send } = openFrame({ type: "APP_UPDATED" }, { type: "PAGE_TAKES_UPDATES" });
  // Taking the update in place does not delete its time, since a reload may still follow for the
  // same change.
  expect(manager.msSinceUpdate(1)).toBeLessThan(Infinity);
  send({ type: "IFRAME_LOADED" });
  expect(manager.msSinceUpdate(1)).toBe(Infinity);
});

test("a stuck page is loaded anew if the app has changed since it last took an update", () => {
  // The update arrives after the page's last word that it takes updates, so `awaitsUpdate` is set
  // when the page gets stuck. That leads to a new frame instead of an error.
  const { send, state } = openFrame({ type: "PAGE_TAKES_UPDATES" }, { type: "APP_UPDATED" }, stuck);
  expect([state().iframeEpoch, state().error]).toEqual([1, undefined]);
  // This time the page confirms the update before it gets stuck. Nothing is pending, so the error
  // is shown and the epoch stays at 1.
  send(
    { type: "PAGE_TAKES_UPDATES" },
    { type: "APP_UPDATED" },
    { type: "PAGE_TAKES_UPDATES" },
    stuck,
  );
  expect([state().iframeEpoch, state().error?.message]).toEqual([1, "stuck"]);
});

test.each<[string, Event[], number]>([
  ["goes to a page that has loaded", [{ type: "IFRAME_LOADED" }], 0],
  ["opens in a new frame while the page loads", [], 1],
  [
    "opens in a new frame after a text",
    [{ type: "IFRAME_LOADED" }, { type: "SILENT_PAGE_LOADED" }],
    1,
  ],
  ["opens in a new frame when the page is stuck", [{ type: "IFRAME_LOADED" }, stuck], 1],
])("a chosen address %s", (_, events, newFrames) => {
  const { posted, state } = openFrame(...events, go("a"));
  expect(state()).toMatchObject({ currentUrl: at("a"), iframeEpoch: newFrames });
  // An address goes one way or the other: as a message to a listening page, or with a new frame
  // and without a message.
  expect(posted).toHaveLength(1 - newFrames);
});

// The new document knows nothing of the picker, so the state is reset without sending messages to
// stop it.
test("picking ends when the page loads itself anew", () => {
  const { state } = openFrame(
    { type: "SELECTOR_READY" },
    { type: "PICKER_TOGGLED" },
    { type: "IFRAME_LOADED" },
  );
  expect(state()).toMatchObject({ picking: false, selectorReady: false });
});

test("picking and restoring a selection wait for the page's selector", () => {
  const toggled: Event = { type: "PICKER_TOGGLED" };
  // Neither event may post anything yet. The toggle is lost, while the restore is remembered.
  const { store, posted, send, state } = openFrame(toggled, { type: "SELECTION_RESTORE_QUEUED" });
  expect(posted).toEqual([]);
  const component = {
    id: "a.tsx:1:0",
    name: "p",
    relativePath: "a.tsx",
    lineNumber: 1,
    columnNumber: 0,
  };
  // Chosen after the restore was queued: the manager reads the selection when it carries the
  // command out, so the message names this component.
  store.set(selectedComponentsAtom, [component]);
  store.set(visualEditingComponentAtom, { ...component, id: "former.tsx:1:0" });
  // The selector's readiness triggers the queued restore, the first toggle starts picking and the
  // second stops it with two messages. The expected order shows that each event's commands run
  // before the next event.
  send({ type: "SELECTOR_READY" }, toggled, toggled);
  expect(posted).toEqual([
    { type: "restore-velkrin-studio-component-overlays", componentIds: ["a.tsx:1:0"] },
    { type: "activate-velkrin-studio-component-selector" },
    { type: "cleanup-all-text-editing" },
    { type: "deactivate-velkrin-studio-component-selector" },
  ]);
  expect(state().restoreQueued).toBe(false);
  expect(store.get(visualEditingComponentAtom)).toBeNull();
});

test("an app that the pane does not show hears with its next page that its code went back", () => {
  vi.useFakeTimers();
  const { manager, posted, send } = openFrame({ type: "IFRAME_LOADED" });
  // Takes the place of the recording page, as when the pane turns to another app. The state still
  // says that the page is listening, so the check for a target is what holds the message back.
  const detach = manager.attach(1, () => null);
  manager.tellCodeReturn(1, { since: 1, isRedo: false, at: 2 });
  // Far longer than the 5 seconds after which a delivered message is forgotten. That time starts
  // with a delivery, so a message still waiting must survive this.
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  detach();
  manager.attach(1, () => ({ postMessage: (message: PanelMessage) => void posted.push(message) }));
  send({ type: "IFRAME_LOADED" });
  expect(posted.map(({ type }) => type)).toContain("morvint-code-went-back");
});

test("an error that is on its way does not bring a deleted app back", async () => {
  const { manager, state } = openFrame();
  manager.errors.setAppError(1, "Stopped");
  manager.disposeKey(1);
  // The report was queued before this line's own continuation, so it has run, and been dropped, by
  // the time the state is read.
  await Promise.resolve();
  expect(state().error).toBeUndefined();
});
