/*
 * Checks how the tab atoms work together in a bare jotai store, without rendering: opening,
 * closing, deleting, restoring and storing. Each test gets a new store and an empty localStorage,
 * and reads the results through small helpers, which see the store of the current test because
 * they take the variable when called.
 */
import { createStore } from "jotai";
import { beforeEach, describe, expect, test, vi } from "vitest";
import {
  chatTabSessionAtom,
  closeChatTabsAtom,
  closedChatTabsAtom,
  focusChatTabAtom,
  forgetChatTabAtom,
  openChatTabAtom,
  openChatTabIdSetAtom,
  openChatTabsAtom,
  persistChatTabSessionAtom,
  popRecentlyClosedTabAtom,
  pruneMissingChatTabsAtom,
  recentlyClosedTabsAtom,
  reloadChatTabSessionAtom,
  removeChatEverywhereAtom,
  restoreChatTabsAtom,
  setOpenChatTabsAtom,
} from "./chat-tabs.ts";
import { chatDraftInputsAtom, chatInputValueAtom } from "./chats.ts";
import { selectedChatIdAtom } from "./selection.ts";

const range = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);
const closed = (chatId: number) => ({ chatId, appId: 1 });

let store: ReturnType<typeof createStore>;
const order = () => store.get(openChatTabsAtom);
const reopenable = () => store.get(recentlyClosedTabsAtom).map(({ chatId }) => chatId);
/**
 * Opens from the last to the first, because each new tab goes in front: open(1, 2, 3) gives the
 * order 1, 2, 3.
 */
const open = (...chatIds: number[]) => {
  for (const chatId of chatIds.toReversed()) store.set(openChatTabAtom, chatId);
};
beforeEach(() => {
  localStorage.clear();
  store = createStore();
});

test("a new tab comes in front, and the last of too many falls off", () => {
  open(...range(1, 100));
  store.set(openChatTabAtom, 50);
  expect(order()).toEqual(range(1, 100));
  store.set(openChatTabAtom, 101);
  expect(order()).toEqual([101, ...range(1, 99)]);
  store.set(focusChatTabAtom, 50);
  expect(order().slice(0, 3)).toEqual([50, 101, 1]);
  expect(order()).toHaveLength(100);
});

test("closed tabs can be reopened, the last one first", () => {
  open(...range(1, 13));
  for (const chatId of range(1, 12)) store.set(closeChatTabsAtom, [closed(chatId)]);
  expect(order()).toEqual([13]);
  // Twelve tabs were closed one by one, but the list keeps ten, so 1 and 2 have fallen out.
  expect(reopenable()).toEqual(range(3, 12).toReversed());
  store.set(openChatTabAtom, 11);
  expect(store.set(popRecentlyClosedTabAtom)).toEqual(closed(12));
  expect(reopenable()).toEqual(range(3, 10).toReversed());
  expect(store.get(closedChatTabsAtom).has(11)).toBe(false);
});

test("deleted chats leave no trace, and a tab that moved away is not a closed one", () => {
  open(1, 2, 3, 4);
  store.set(closeChatTabsAtom, [closed(1), closed(2)]);
  store.set(selectedChatIdAtom, 3);
  store.set(chatInputValueAtom, "half");
  store.set(chatInputValueAtom, (draft) => `${draft} a thought`);
  expect(store.get(chatDraftInputsAtom)).toEqual(new Map([[3, "half a thought"]]));
  store.set(removeChatEverywhereAtom, 1);
  store.set(forgetChatTabAtom, 3);
  expect(order()).toEqual([4]);
  // Chat 1 is deleted and 3 was only forgotten, so neither counts as closed; 2 alone remains.
  expect([reopenable(), [...store.get(closedChatTabsAtom)]]).toEqual([[2], [2]]);
  expect(store.get(chatDraftInputsAtom).size).toBe(0);
  store.set(pruneMissingChatTabsAtom, new Set([4]));
  expect([reopenable(), store.get(closedChatTabsAtom).size]).toEqual([[], 0]);
});

describe("the stored tabs", () => {
  const stored = (openChatIds: number[], selectedChatId: number | null = null) =>
    store.set(chatTabSessionAtom, {
      openChatIds,
      selectedChatId,
      closedChatIds: [8],
      updatedAt: 1,
    });

  test("stand before those opened while the chats were loading", () => {
    // Of the stored tabs, 99 is not among the existing chats and drops out; 1 is in both lists and
    // keeps its stored place, and 4 comes behind.
    stored([1, 2, 3, 99], 2);
    open(4, 1);
    const merged = store.set(restoreChatTabsAtom, new Set(range(1, 8)));
    expect(merged).toMatchObject({
      openChatIds: [1, 2, 3, 4],
      selectedChatId: 2,
      closedChatIds: [8],
    });
    expect([order(), [...store.get(openChatTabIdSetAtom)]]).toEqual([
      [1, 2, 3, 4],
      [1, 2, 3, 4],
    ]);
  });

  test("give way where there are too many, and the selected chat always stays", () => {
    stored(range(1, 150));
    open(201, 202, 203);
    store.set(restoreChatTabsAtom, new Set(range(1, 300)));
    // The three opened tabs are all kept and the stored ones fill what is left: 100 - 3 = 97.
    expect(order()).toEqual([...range(1, 97), 201, 202, 203]);
    store.set(setOpenChatTabsAtom, range(101, 200));
    // 300 is neither stored nor in the order, so only its selection can bring it in.
    store.set(selectedChatIdAtom, 300);
    store.set(restoreChatTabsAtom, new Set(range(1, 300)));
    expect(order()).toContain(300);
  });

  test("are written when tabs, order or selection change, and only then", () => {
    const write = vi.spyOn(Storage.prototype, "setItem");
    const writes = () => {
      store.set(persistChatTabSessionAtom);
      // splice empties the list of calls as it counts them, so each number covers only the time
      // since the last one.
      return write.mock.calls.splice(0).length;
    };
    open(1, 2);
    expect([writes(), writes()]).toEqual([1, 0]);
    store.set(setOpenChatTabsAtom, [2, 1]);
    expect([writes(), writes()]).toEqual([1, 0]);
    store.set(selectedChatIdAtom, 2);
    expect([writes(), writes()]).toEqual([1, 0]);
    // Reads the session back from storage, so the next check covers what was written and not just
    // the atom's value.
    store.set(reloadChatTabSessionAtom);
    expect(store.get(chatTabSessionAtom)).toMatchObject({ openChatIds: [2, 1], selectedChatId: 2 });
    write.mockRestore();
  });
});
