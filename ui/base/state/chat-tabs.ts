import { atom } from "jotai";
import { atomWithStorage } from "jotai/utils";
import { mergeChatTabs, mostChatTabs } from "../chat-tabs/merge-tabs.ts";
import { emptyChatTabSession } from "../chat-tabs/session-record.ts";
import { chatTabSessionStorage } from "../chat-tabs/session-storage.ts";
import { chatDraftInputsAtom } from "./chats.ts";
import { keepItems, keepMembers, withMember, withoutEntry, withoutMember } from "./collections.ts";
import { composerAttachmentsAtom } from "./composer.ts";
import { planAcceptInNewChatAtom } from "./plans.ts";
import { selectedChatIdAtom } from "./selection.ts";

const mostReopenable = 10;

/** The chats with tabs, front first. */
export const openChatTabsAtom = atom<readonly number[]>([]);

/** The chats with a tab, and those that have not found their place in the order yet. */
export const openChatTabIdSetAtom = atom<ReadonlySet<number>>(new Set<number>());

/** Chats closed in this window; a reload does not bring them back. */
export const closedChatTabsAtom = atom<ReadonlySet<number>>(new Set<number>());

export interface ClosedChatTab {
  chatId: number;
  appId: number;
}

/** The tabs that can be reopened, the one closed last first. */
export const recentlyClosedTabsAtom = atom<readonly ClosedChatTab[]>([]);

/** Chats whose answer ended while another chat was selected. */
export const chatsWithNewsAtom = atom<ReadonlySet<number>>(new Set<number>());

/** This window's stored tabs. Writing the cell stores them. */
export const chatTabSessionAtom = atomWithStorage(
  "chat-tab-session",
  emptyChatTabSession,
  chatTabSessionStorage,
  { getOnInit: true },
);

export const groupTabsByAppAtom = atomWithStorage("group-tabs-by-app", false, undefined, {
  getOnInit: true,
});

/** All that decides which tabs the window shows, and where. */
export const chatTabOrderAtom = atom((get) => ({
  order: get(openChatTabsAtom),
  openIds: get(openChatTabIdSetAtom),
  closedIds: get(closedChatTabsAtom),
  isGrouped: get(groupTabsByAppAtom),
}));

/** For the moment when the page has learned its window session. */
export const reloadChatTabSessionAtom = atom(null, (_get, set) => {
  set(chatTabSessionAtom, chatTabSessionStorage.getItem("chat-tab-session", emptyChatTabSession));
});

/** Takes the stored tabs in, once the chats are known; stores nothing. */
export const restoreChatTabsAtom = atom(null, (get, set, existingChatIds: ReadonlySet<number>) => {
  const opened = {
    order: get(openChatTabsAtom),
    openIds: get(openChatTabIdSetAtom),
    closedIds: get(closedChatTabsAtom),
    selectedChatId: get(selectedChatIdAtom),
  };
  const merged = mergeChatTabs(get(chatTabSessionAtom), opened, existingChatIds);
  set(openChatTabsAtom, merged.openChatIds);
  set(openChatTabIdSetAtom, new Set(merged.openChatIds));
  set(closedChatTabsAtom, new Set(merged.closedChatIds));
  return merged;
});

/** Stores the tabs if they, their order or the selection differ from what is stored. */
export const persistChatTabSessionAtom = atom(null, (get, set) => {
  const openIds = get(openChatTabIdSetAtom);
  const openChatIds = get(openChatTabsAtom).filter((chatId) => openIds.has(chatId));
  const selected = get(selectedChatIdAtom);
  const view = {
    openChatIds,
    selectedChatId: selected !== null && openChatIds.includes(selected) ? selected : null,
    closedChatIds: [...get(closedChatTabsAtom)],
  };
  const stored = get(chatTabSessionAtom);
  const isStored =
    stored.selectedChatId === view.selectedChatId &&
    isSameList(stored.openChatIds, view.openChatIds) &&
    isSameList(stored.closedChatIds, view.closedChatIds);
  if (!isStored) set(chatTabSessionAtom, { ...view, updatedAt: Date.now() });
});

const isSameList = (a: readonly number[], b: readonly number[]): boolean =>
  a.length === b.length && a.every((chatId, index) => chatId === b[index]);

/** Takes the newest entry, if there is one. */
export const popRecentlyClosedTabAtom = atom(null, (get, set): ClosedChatTab | null => {
  const [newest, ...others] = get(recentlyClosedTabsAtom);
  if (!newest) return null;
  set(recentlyClosedTabsAtom, others);
  return newest;
});

export const setOpenChatTabsAtom = atom(null, (_get, set, order: readonly number[]) => {
  set(openChatTabsAtom, order.slice(0, mostChatTabs));
});

export const markChatTabOpenAtom = atom(null, (get, set, chatId: number) => {
  set(openChatTabIdSetAtom, withMember(get(openChatTabIdSetAtom), chatId));
});

/** Puts the tabs that have no place yet behind the others, while there is space for them. */
export const placeNewChatTabsAtom = atom(null, (get, set) => {
  const order = get(openChatTabsAtom);
  const added = [...get(openChatTabIdSetAtom)].filter((chatId) => !order.includes(chatId));
  if (added.length > 0 && order.length < mostChatTabs)
    set(setOpenChatTabsAtom, [...order, ...added]);
});

/** Gives a chat a tab in front; a tab that it has already keeps its place. */
export const openChatTabAtom = atom(null, (get, set, chatId: number) => {
  if (!get(openChatTabsAtom).includes(chatId))
    set(setOpenChatTabsAtom, [chatId, ...get(openChatTabsAtom)]);
  set(closedChatTabsAtom, withoutMember(get(closedChatTabsAtom), chatId));
  set(recentlyClosedTabsAtom, withoutChat(get(recentlyClosedTabsAtom), chatId));
  set(markChatTabOpenAtom, chatId);
});

/** Opens a chat's tab in front, wherever it was. */
export const focusChatTabAtom = atom(null, (get, set, chatId: number) => {
  set(setOpenChatTabsAtom, [chatId, ...withoutId(get(openChatTabsAtom), chatId)]);
  set(openChatTabAtom, chatId);
});

/** Drops a tab without a trace, for one that has moved to another window. */
export const forgetChatTabAtom = atom(null, (get, set, chatId: number) => {
  set(openChatTabsAtom, withoutId(get(openChatTabsAtom), chatId));
  set(openChatTabIdSetAtom, withoutMember(get(openChatTabIdSetAtom), chatId));
  set(chatDraftInputsAtom, withoutEntry(get(chatDraftInputsAtom), chatId));
  set(composerAttachmentsAtom, withoutEntry(get(composerAttachmentsAtom), chatId));
});

/** Closes tabs that the user may want back. */
export const closeChatTabsAtom = atom(null, (get, set, tabs: readonly ClosedChatTab[]) => {
  if (tabs.length === 0) return;
  const ids = new Set(tabs.map(({ chatId }) => chatId));
  const staysOpen = (chatId: number) => !ids.has(chatId);
  const others = get(recentlyClosedTabsAtom).filter(({ chatId }) => staysOpen(chatId));
  set(openChatTabsAtom, keepItems(get(openChatTabsAtom), staysOpen));
  set(openChatTabIdSetAtom, keepMembers(get(openChatTabIdSetAtom), staysOpen));
  set(closedChatTabsAtom, new Set([...get(closedChatTabsAtom), ...ids]));
  set(recentlyClosedTabsAtom, [...tabs, ...others].slice(0, mostReopenable));
});

/** Forgets deleted chats among the closed ones; the strip only shows chats that exist. */
export const pruneMissingChatTabsAtom = atom(null, (get, set, existing: ReadonlySet<number>) => {
  const isThere = (chatId: number) => existing.has(chatId);
  set(closedChatTabsAtom, keepMembers(get(closedChatTabsAtom), isThere));
  set(
    recentlyClosedTabsAtom,
    keepItems(get(recentlyClosedTabsAtom), ({ chatId }) => isThere(chatId)),
  );
});

/** For a deleted chat. Its plan and the comments on it stay. */
export const removeChatEverywhereAtom = atom(null, (get, set, chatId: number) => {
  set(forgetChatTabAtom, chatId);
  set(closedChatTabsAtom, withoutMember(get(closedChatTabsAtom), chatId));
  set(recentlyClosedTabsAtom, withoutChat(get(recentlyClosedTabsAtom), chatId));
  set(planAcceptInNewChatAtom, withoutEntry(get(planAcceptInNewChatAtom), chatId));
});

const withoutId = (ids: readonly number[], id: number): readonly number[] =>
  keepItems(ids, (other) => other !== id);

const withoutChat = (tabs: readonly ClosedChatTab[], id: number): readonly ClosedChatTab[] =>
  keepItems(tabs, ({ chatId }) => chatId !== id);
