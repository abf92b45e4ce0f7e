/*
 * Runs the chat tab records of windows against the browser's own local storage: saving and
 * loading, handing a tab to another window, and the tidying at window start. Each test begins with
 * empty storage, a `Date` fixed at `now` and a window session called `own`. The storage module
 * keeps that session id in module state, so it is set before each test and put back after it.
 * `session` writes records straight into storage and `stored` reads them back, both past the
 * module's own readers and writers.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { primaryWindowSessionId } from "#bridge/shared/window-sessions.ts";
import { type ChatTabWindowSession, emptyChatTabSession } from "./session-record.ts";
import { promotePriorChatTabWindowSession, pruneChatTabWindowSessions } from "./session-start.ts";
import {
  assertChatTabPresence,
  chatTabSessionStorage,
  chatTabStorageKey,
  clearTransferReceipt,
  configureChatTabStorage,
  currentWindowSessionId,
  findOwnChatTab,
  hasTransferReceipt,
  readOwnChatTabs,
  removeChatTabInstance,
  writeAdoptedChatTab,
  writeTransferReceipt,
} from "./session-storage.ts";

const now = 1_800_000_000_000;
const hour = 3_600_000;
const unreadable = "The chat tab session could not be read";

/** Each tab as "instance:chat"; the first one is selected. */
function session(id: string, tabs: string[], more: Partial<ChatTabWindowSession> = {}) {
  const list = tabs.map((tab) => {
    // "b:2" becomes instance `b` with chat 2.
    const [tabInstanceId = "", chatId] = tab.split(":");
    return { tabInstanceId, chatId: Number(chatId) };
  });
  // `more` is spread last, so a test can override any field, such as `updatedAt`, which decides
  // between windows.
  const record: ChatTabWindowSession = {
    version: 2,
    windowSessionId: id,
    tabs: list,
    selectedTabInstanceId: list[0]?.tabInstanceId ?? null,
    closedChatIds: [],
    updatedAt: 100,
    ...more,
  };
  localStorage.setItem(chatTabStorageKey(id), JSON.stringify(record));
  return record;
}
/**
 * An absent key is read as the text "null" and so gives null. Nothing is validated here: a text
 * that is not JSON throws.
 */
const stored = (id: string): ChatTabWindowSession | null =>
  JSON.parse(localStorage.getItem(chatTabStorageKey(id)) ?? "null");
const instances = (id: string) => stored(id)?.tabs.map(({ tabInstanceId }) => tabInstanceId);

beforeEach(() => {
  localStorage.clear();
  // Only `Date` is faked, so real timers and promises still run.
  vi.useFakeTimers({ now, toFake: ["Date"] });
  // Migration is off unless a test turns it on.
  configureChatTabStorage("own", { mayMigrateLegacySession: false });
});
afterEach(() => {
  // The session id and the migration flag would otherwise outlive the test.
  configureChatTabStorage(primaryWindowSessionId, { mayMigrateLegacySession: false });
  vi.useRealTimers();
});

describe("the tabs of a window", () => {
  const load = () => chatTabSessionStorage.getItem("", emptyChatTabSession);

  test("come back as they were, each with its instance", () => {
    chatTabSessionStorage.setItem("", {
      openChatIds: [3, 1],
      selectedChatId: 1,
      closedChatIds: [9],
      updatedAt: 7,
    });
    // The tabs keep the order of `openChatIds`, so chat 3 comes first although chat 1 is the
    // selected one.
    const [three, one] = readOwnChatTabs();
    expect(stored("own")).toMatchObject({ selectedTabInstanceId: one?.tabInstanceId, version: 2 });
    const view = load();
    expect(view).toMatchObject({ openChatIds: [3, 1], selectedChatId: 1, closedChatIds: [9] });
    // Chats 1 and 3 change places but keep their instance ids; only chat 4 gets a new one.
    chatTabSessionStorage.setItem("", { ...view, openChatIds: [1, 4, 3] });
    expect(readOwnChatTabs()).toEqual([
      one,
      { tabInstanceId: expect.any(String), chatId: 4 },
      three,
    ]);
  });

  // Building the second row also stores a record for `x`; the clearing before each test removes it
  // again.
  test.each([
    ["not JSON", "{"],
    ["another window's record", JSON.stringify({ ...session("x", []), windowSessionId: "y" })],
    ["an older form", JSON.stringify({ version: 1, windowSessionId: "own", tabs: [] })],
  ])("count as none when the record is %s, but not for a transfer", (_what, text) => {
    localStorage.setItem(chatTabStorageKey("own"), text);
    // The very object that was passed in comes back, which `toBe` checks by identity.
    expect(load()).toBe(emptyChatTabSession);
    // The cell's reader above falls back quietly, while each of these steps has to throw.
    for (const step of [
      () => readOwnChatTabs(),
      () => findOwnChatTab(1),
      () => writeAdoptedChatTab({ tabInstanceId: "a", chatId: 1 }),
      () => removeChatTabInstance("a"),
      () => assertChatTabPresence("a", "absent"),
    ])
      expect(step).toThrow(unreadable);
    // The unreadable text is still there: no step has replaced it with a fresh record.
    expect(localStorage.getItem(chatTabStorageKey("own"))).toBe(text);
  });

  test("are taken over from the time of a single window, once", () => {
    const legacy = { openChatIds: [5, 6], selectedChatId: 6, closedChatIds: [], updatedAt: 1 };
    localStorage.setItem("chat-tab-session", JSON.stringify(legacy));
    // The old tabs are there, but this window may not take them yet.
    expect(load()).toBe(emptyChatTabSession);
    configureChatTabStorage("own", { mayMigrateLegacySession: true });
    expect(load()).toEqual(legacy);
    expect(stored("own")?.tabs).toHaveLength(2);
    // This deletes the window's record and leaves the old key in place. Only the migration marker
    // keeps the next load from taking chats 5 and 6 over a second time.
    chatTabSessionStorage.removeItem("");
    expect(load()).toBe(emptyChatTabSession);
  });
});

describe("a tab that moves between windows", () => {
  const tab = { tabInstanceId: "a", chatId: 1 };

  test("comes in front, selected and no longer closed, and leaves again", () => {
    session("own", ["b:2"], { closedChatIds: [1, 3] });
    // Chat 1 was listed as closed; adopting it turns [1, 3] into [3].
    writeAdoptedChatTab(tab);
    expect(stored("own")).toMatchObject({
      tabs: [tab, { chatId: 2 }],
      selectedTabInstanceId: "a",
      closedChatIds: [3],
      updatedAt: now,
    });
    assertChatTabPresence("a", "present");
    expect(() => assertChatTabPresence("a", "absent")).toThrow(
      "The transferred chat tab was not removed from storage",
    );
    // The removed tab was the selected one, so the selection becomes null and does not pass to
    // chat 2.
    removeChatTabInstance("a");
    expect(stored("own")).toMatchObject({ tabs: [{ chatId: 2 }], selectedTabInstanceId: null });
    expect(() => assertChatTabPresence("a", "present")).toThrow(
      "The adopted chat tab was not persisted",
    );
  });

  test("is refused where the chat has a tab of its own", () => {
    // The instances differ, `b` here and `a` in the adopted tab, but both show chat 1.
    const before = session("own", ["b:1"]);
    expect(() => writeAdoptedChatTab(tab)).toThrow(
      "The destination already has a tab for this chat",
    );
    expect(stored("own")).toEqual(before);
  });

  test("leaves a receipt for its instance", () => {
    expect(hasTransferReceipt("t", "a")).toBe(false);
    writeTransferReceipt("t", "a");
    // A receipt counts only for the instance it names, even under the right transfer id.
    expect([hasTransferReceipt("t", "a"), hasTransferReceipt("t", "b")]).toEqual([true, false]);
    clearTransferReceipt("t");
    expect(hasTransferReceipt("t", "a")).toBe(false);
  });
});

describe("when a window starts", () => {
  test("one without tabs takes those that changed last", () => {
    session("w1", ["a:1"], { updatedAt: 200 });
    session("w2", ["b:2"], { updatedAt: 200 });
    session("w3", ["c:3"], { updatedAt: 100 });
    // `own` has no record yet. `w1` and `w2` tie at 200, and the tabs of `w2` are the ones
    // expected; only the session id is changed in the copy.
    promotePriorChatTabWindowSession(localStorage, currentWindowSessionId());
    expect(stored("own")).toEqual({ ...stored("w2"), windowSessionId: "own" });
    session("w3", ["c:3"], { updatedAt: 300 });
    // `w3` is now the newest at 300, but `own` has a tab by this time and keeps it.
    promotePriorChatTabWindowSession(localStorage, currentWindowSessionId());
    expect(instances("own")).toEqual(["b"]);
  });

  test("the tabs of closed windows go, and no instance stays in two", () => {
    session("w1", ["x:1", "y:2", "z:3"], { updatedAt: 100 });
    session("w2", ["x:1"], { updatedAt: 200 });
    session("w3", ["y:2"], { updatedAt: 100 });
    session("closed", ["z:3"], { updatedAt: 300 });
    localStorage.setItem(chatTabStorageKey("broken"), "{");
    // Instance `x` stays in `w2`, which is newer (200 against 100). `y` is a tie at 100 and stays
    // in `w3`. `z` stays in `w1`: the record of `closed` is newer, but its window is not in the
    // list, so it doesn't compete.
    pruneChatTabWindowSessions(localStorage, ["w1", "w2", "w3", "broken"]);
    expect([instances("w1"), instances("w2"), instances("w3")]).toEqual([["z"], ["x"], ["y"]]);
    // The selected `x` is gone, so nothing is selected. The time stays 100, so losing tabs doesn't
    // make a window look recently used.
    expect(stored("w1")).toMatchObject({ selectedTabInstanceId: null, updatedAt: 100 });
    expect(stored("closed")).toBeNull();
    // A listed window keeps its record even when it can't be read.
    expect(localStorage.getItem(chatTabStorageKey("broken"))).toBe("{");
  });

  test("receipts that nobody fetched in a day go", () => {
    const key = (id: string) => `chat-tab-transfer-removal-v1:${id}`;
    const receipt = (removedAt: unknown) => JSON.stringify({ tabInstanceId: "a", removedAt });
    // The ages of 25 and 23 hours lie on either side of the limit of one day.
    localStorage.setItem(key("old"), receipt(now - 25 * hour));
    localStorage.setItem(key("fresh"), receipt(now - 23 * hour));
    localStorage.setItem(key("undated"), receipt("yesterday"));
    localStorage.setItem(key("broken"), "{");
    pruneChatTabWindowSessions(localStorage, []);
    // Receipts without a usable time go as well, since their age can't be told.
    expect(Object.keys(localStorage)).toEqual([key("fresh")]);
  });
});
