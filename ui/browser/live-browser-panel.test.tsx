/*
 * Drives the whole browser panel in a real browser page against a fake host, and checks what the
 * user sees, which addresses the host is told to open and what ends up in localStorage. Most tests
 * start with `openPanel`, which answers the session's requests and returns handles to play the
 * other side: `arrive` acts as a page that loaded, `report` as a step of the agent. A table test
 * covers the address rules by themselves.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import {
  type BrowserAutomationEvent,
  browserContracts,
  browserEvents,
} from "#bridge/contracts/browser.ts";
import { TestModelHost } from "#ui/shared/models/test-support/test-model-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { normalizeBrowserAddress } from "./addresses.ts";
import { LiveBrowserPanel } from "./live-browser-panel.tsx";
import "#ui/styles/base.css";

const sessionId = "one";
const homePage = "https://search.test/";
/**
 * Exact, since "Back" or "Clear" could otherwise match a longer label as well.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const address = () => page.getByRole("combobox", { name: "Browser address" });
const shows = (text: string) => expect.element(page.getByText(text, { exact: true })).toBeVisible();

// The history outlives a render, so one test's sites would turn up in the next one's suggestions.
beforeEach(() => localStorage.clear());

/**
 * Renders the panel and holds back the session until `whileStarting` is done, so that a test can
 * act on a browser that isn't running yet. Without that callback it waits for the text that shows
 * the panel is ready.
 */
async function openPanel(whileStarting?: () => Promise<void>) {
  const host = new TestModelHost();
  const visited: string[] = [];
  const arrive = (url: string, title = "") =>
    host.send(browserEvents.changed, { sessionId, url, title, loading: false });
  const profile = { id: "work", name: "Work", persistent: true };
  const started = Promise.withResolvers<void>();
  // The answer waits for `started`, which is resolved only after the render and the callback.
  host.answer(browserContracts.createSession, async () => {
    await started.promise;
    return { sessionId, profile, homePage };
  });
  host.accept(
    browserContracts.setBounds,
    browserContracts.setVisible,
    browserContracts.closeSession,
  );
  // Notes each navigation and reports the page as loaded, without a title. All other actions fail,
  // which gives a test its error message.
  host.answer(browserContracts.runAction, ({ action }) => {
    if (action.type !== "navigate") throw new Error("No way back");
    visited.push(action.url);
    arrive(action.url);
    return { ok: true as const, url: action.url };
  });
  const onClose = vi.fn();
  await renderWithToasts(() => <LiveBrowserPanel onClose={onClose} />);
  await whileStarting?.();
  started.resolve();
  if (!whileStarting) await shows("Browser automation");
  // No test looks at the time of an event, so it is fixed at 0.
  const report = (event: Omit<BrowserAutomationEvent, "timestamp">) =>
    host.send(browserEvents.automation, { ...event, timestamp: 0 });
  return { host, visited, arrive, report, onClose };
}

test.each([
  [" example.com/a b ", "https://example.com/a b"],
  ["HTTP://Example.com", "HTTP://Example.com"],
  ["localhost:3000/a?b", "http://localhost:3000/a?b"],
  ["192.168.0.4", "http://192.168.0.4"],
  ["nas:8080", "http://nas:8080"],
  ["example.com:8443", "https://example.com:8443"],
  ["müller.de/über", "https://müller.de/über"],
  ["пример.рф", "https://пример.рф"],
  ["xn--e1afmkfd.xn--p1ai", "https://xn--e1afmkfd.xn--p1ai"],
  ["note: buy tea", "https://www.google.com/search?q=note%3A%20buy%20tea"],
  ["tea & cake", "https://www.google.com/search?q=tea%20%26%20cake"],
  ["file:///etc/passwd", "https://www.google.com/search?q=file%3A%2F%2F%2Fetc%2Fpasswd"],
])("the typed text %j leads to %s", (typed, url) => {
  expect(normalizeBrowserAddress(typed)).toBe(url);
});

test("Enter takes the highlighted suggestion, and a page that changes leaves the typing alone", async () => {
  // The 7 is no valid entry and has to be skipped without losing the one after it.
  localStorage.setItem(
    "morvint.browser.history",
    '[7, {"url": "https://git.test/", "title": "Mine", "visitedAt": 1}]',
  );
  const { visited, arrive } = await openPanel();
  await address().fill("git");
  arrive("https://news.test/", "News");
  await shows("News");
  await expect.element(address()).toHaveValue("git");
  // "git" matches the stored git.test and then the default GitHub. The highlight starts at 0, the
  // first arrow moves it to 1, and the second stays at that end, so Enter opens GitHub.
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{Enter}");
  expect(visited).toEqual(["https://github.com/"]);

  arrive("https://news.test/today", "Today");
  await shows("Today");
  // The newer page "/today" also contains this text and stands first in the list. Enter must still
  // open exactly what was typed.
  await address().fill("https://news.test/");
  await userEvent.keyboard("{Enter}");
  expect(visited.at(-1)).toBe("https://news.test/");
  await expect.element(page.getByRole("textbox", { name: "Web page" })).toHaveFocus();

  // Going back is not a navigation for the fake host, so its error has to reach the user.
  await button("Back").click();
  await shows("No way back");
});

test("the page before gets nothing of the Enter that opens an address", async () => {
  const sent: string[] = [];
  // Counts as open from the start and keeps what is sent, so the test can read the messages meant
  // for the page.
  class OpenSocket extends EventTarget {
    static readonly OPEN = 1;
    readonly readyState = 1;
    readonly close = () => {};
    readonly send = (message: string) => sent.push(message);
  }
  // Has to happen before the panel renders, so that a socket opened by it is this one.
  vi.stubGlobal("WebSocket", OpenSocket);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { visited } = await openPanel();
  await address().fill("https://news.test/");
  // Holds the key down for three presses. The first one moves the focus to the page, so the
  // repeats and the release land there and must not be passed on.
  await userEvent.keyboard("{Enter>3/}");
  expect(visited).toEqual(["https://news.test/"]);
  const typed = () => sent.filter((message) => /"type":"(text|key)"/.test(message));
  expect(typed()).toEqual([]);
  // A fresh press belongs to the page, and shows that the empty list above was not due to a dead
  // connection.
  await userEvent.keyboard("{Enter}");
  expect(typed()).toHaveLength(2);
  // The text of a key without a name comes only if nothing keeps the browser from writing it.
  const unnamed = new KeyboardEvent("keydown", { key: "\0", cancelable: true });
  // `dispatchEvent` returns false if a listener cancelled the event, so true means that the
  // browser may still write the text.
  expect(document.activeElement?.dispatchEvent(unnamed)).toBe(true);
});

test("an address that is typed while the browser starts is opened once it runs", async () => {
  // The callback runs while the session is still held back, so Enter comes before there is
  // anything to navigate.
  const { visited } = await openPanel(async () => {
    await address().fill("https://news.test/");
    await userEvent.keyboard("{Enter}");
  });
  await vi.waitFor(() => expect(visited).toEqual(["https://news.test/"]));
  await expect.element(address()).toHaveValue("https://news.test/");
  await expect.element(page.getByRole("textbox", { name: "Web page" })).toHaveFocus();
});

test("the history keeps thirty sites, each once, until it is cleared", async () => {
  const { arrive } = await openPanel();
  // Five more than the limit, so the oldest ones have to go.
  for (let n = 0; n < 35; n++) arrive(`https://site${n}.test/`, `Site ${n}`);
  // A repeated visit moves site 20 to the front under its new title and adds no second entry.
  arrive("https://site20.test/", "Again");
  // All of the window shares the storage.
  arrive(`https://full.test/${"a".repeat(100_000)}`, "Full");
  // The overlong URL before was skipped altogether, while here only the title is cut, to 200
  // characters. The size check below would fail if either were stored whole.
  arrive("https://site21.test/", "Full".repeat(100_000));
  const stored = JSON.parse(localStorage.getItem("morvint.browser.history") ?? "") as {
    url: string;
  }[];
  expect(new Set(stored.map(({ url }) => url)).size).toBe(30);
  expect(JSON.stringify(stored).length).toBeLessThan(10_000);
  await button("Website history").click();
  await expect.element(button("Again")).toBeVisible();
  await button("Clear").click();
  await shows("Visited sites will appear here.");
  // With nothing left, the key itself is removed, not set to an empty list.
  expect(localStorage.getItem("morvint.browser.history")).toBeNull();
});

test("a bookmark belongs to its page, and outlasts the history", async () => {
  const { arrive } = await openPanel();
  arrive("https://venue.test/fees", "Fees");
  await shows("Fees");
  await button("Bookmark page").click();
  await expect.element(button("Remove bookmark")).toBeVisible();
  // Enough visits to push out an ordinary entry. The star is empty again afterwards, as the open
  // page is now another one.
  for (let n = 0; n < 35; n++) arrive(`https://site${n}.test/`, `Site ${n}`);
  await expect.element(button("Bookmark page")).toBeVisible();

  await button("Website history").click();
  await button("Clear").click();
  // The bookmark survived the clearing. Opening it reports a page without a title first, and the
  // entry keeps "Fees".
  await button("Fees").click();
  arrive("https://venue.test/fees", "Fees");
  await button("Remove bookmark").click();
  // Without its bookmark the page is an ordinary entry again, so this time it goes.
  await button("Clear").click();
  await expect.element(button("Fees")).not.toBeInTheDocument();
});

test("it follows the embedded tools without loading, and mirrors the extension's pages once", async () => {
  const { host, visited, report, onClose } = await openPanel();
  // The embedded tools move the page themselves: the address is shown, but `visited` must stay
  // empty.
  report({ phase: "started", tool: "browser_go_to_url", args: { url: "https://a.test/" } });
  await shows("Running browser go to url…");
  await shows("Automating");
  await expect.element(address()).toHaveValue("https://a.test/");
  report({ phase: "failed", tool: "go_to_url", args: { url: "https://b.test/" } });
  await shows("go_to_url failed");

  const search = "https://www.google.com/search?q=tea";
  report({ phase: "started", tool: "search_google", args: { query: "tea" } });
  await shows("Browser");
  const elements = [{ index: 0, tag: "button", text: "" }];
  // The start of the search and its end tell the same address, one through the query and one
  // through the URL. The page may be opened only once for both.
  report({ phase: "completed", tool: "read_page", args: {}, url: search, elements });
  await shows("[0]");
  expect(visited).toEqual([search]);

  await button("Close browser panel").click();
  // The panel calls `onClose` only after the session's closing has been answered, hence the
  // polling.
  await expect.poll(() => onClose).toHaveBeenCalled();
  expect(host.requests).toContainEqual(["browser:close-session", { sessionId }]);
});
