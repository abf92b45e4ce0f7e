/*
 * Connects the tab state of a window with the chat list, the stored session and the host. Starting
 * it subscribes to its sources and then takes in the current selection and list by hand. The first
 * list restores the tabs and switches saving on, while later ones only prune. Changes of the
 * stored cells are gathered into one microtask, which places new tabs, persists the session and
 * tells the host if the set of tabs differs from the last one sent.
 */
import { type QueryClient, QueryObserver } from "@tanstack/react-query";
import { atom } from "jotai";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { chatListQuery } from "#ui/base/data/chat-cache.ts";
import { readOwnChatTabs } from "#ui/base/chat-tabs/session-storage.ts";
import { navigateToChatBus, removeTransferredChatTabBus } from "#ui/base/services/shell-events.ts";
import {
  chatsWithNewsAtom,
  closedChatTabsAtom,
  openChatTabIdSetAtom,
  openChatTabsAtom,
  persistChatTabSessionAtom,
  placeNewChatTabsAtom,
  pruneMissingChatTabsAtom,
  restoreChatTabsAtom,
} from "#ui/base/state/chat-tabs.ts";
import { withoutMember } from "#ui/base/state/collections.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { type ChatTabs, publishChatTabOwnership } from "./services.ts";
import { handleTransferredTabRemoval } from "./transfer-source.ts";

/**
 * The strip queries with this same object, so that both read one cache entry.
 */
export const allChatsQuery = chatListQuery(null);

/** Changes with everything that is stored. */
const storedCells = atom((get) => [
  get(openChatTabsAtom),
  get(openChatTabIdSetAtom),
  get(closedChatTabsAtom),
  get(selectedChatIdAtom),
]);

/** Brings the window's tabs back once the chats are known, and stores their changes from then on. */
export class ChatTabSession {
  readonly #tabs: ChatTabs;
  readonly #queryClient: QueryClient;
  /** Until then nothing may be stored, nor moved to or from other windows. */
  isReady = false;
  #isSavePending = false;
  #publishedTabs = "";
  #ends: ((() => void) | undefined)[] = [];

  constructor(tabs: ChatTabs, queryClient: QueryClient) {
    this.#tabs = tabs;
    this.#queryClient = queryClient;
  }

  /** The returned function ends it. */
  start(): () => void {
    const { window, presentations, actions } = this.#tabs;
    const { store, router, chatStreams } = window;
    const chats = new QueryObserver(this.#queryClient, allChatsQuery);
    this.#ends = [
      store.sub(selectedChatIdAtom, () => this.#followSelection()),
      router.subscribe("onBeforeNavigate", ({ fromLocation }) =>
        presentations.rememberPresentationOnLeave(fromLocation),
      ),
      chatStreams?.subscribeStreamFinished(({ chatId }) => actions.noteStreamFinished(chatId)),
      chats.subscribe(({ data }) => this.#takeChats(data)),
    ];
    // A store subscription reports only later changes, so the selection of the moment is taken
    // here.
    this.#followSelection();
    // Covers a list that is already cached. It has to come after `#ends` is assigned, because
    // restoring pushes more entries to it.
    this.#takeChats(chats.getCurrentResult().data);
    return () => {
      // Reads the field at the time of the call, which includes what `#restore` added since.
      for (const end of this.#ends) end?.();
      // A later start then restores again instead of pruning.
      this.isReady = false;
      presentations.cancelRestores();
    };
  }

  #followSelection(): void {
    const { window, presentations } = this.#tabs;
    presentations.followSelection();
    const selected = window.store.get(selectedChatIdAtom);
    if (selected !== null)
      window.store.set(chatsWithNewsAtom, (news) => withoutMember(news, selected));
  }

  #takeChats(chats: readonly ChatListItem[] | undefined): void {
    // Undefined means not loaded yet. An empty list is an answer and does restore.
    if (!chats) return;
    const existing = new Set(chats.map(({ id }) => id));
    if (this.isReady) this.#tabs.window.store.set(pruneMissingChatTabsAtom, existing);
    else this.#restore(existing);
  }

  #restore(existing: ReadonlySet<number>): void {
    const { window, actions } = this.#tabs;
    const { store, router, getChats } = window;
    this.isReady = true;
    const { selectedChatId } = store.set(restoreChatTabsAtom, existing);
    const chat = getChats().find(({ id }) => id === selectedChatId);
    // The stored chat is selected only in a window that stands at the root with nothing selected;
    // one that was opened at another address keeps it.
    const isFree = store.get(selectedChatIdAtom) === null && router.latestLocation.pathname === "/";
    if (chat && isFree) actions.select(chat);
    // Subscribed after the restore, so that the state before it is never saved over the stored
    // session.
    this.#ends.push(
      store.sub(storedCells, () => this.#saveSoon()),
      navigateToChatBus.subscribe(({ chatId, appId }) => actions.activate({ id: chatId, appId })),
      removeTransferredChatTabBus.subscribe(
        (tab) => void handleTransferredTabRemoval(this.#tabs, tab),
      ),
    );
    // The restore itself went unnoticed by the subscription above, so its result is saved and
    // published here.
    this.#saveSoon();
  }

  /** Once for all changes of one turn. */
  #saveSoon(): void {
    if (this.#isSavePending) return;
    this.#isSavePending = true;
    queueMicrotask(() => {
      // Lowered before the writes: if placing new tabs changes the stored cells, another pass gets
      // queued.
      this.#isSavePending = false;
      const { store } = this.#tabs.window;
      store.set(placeNewChatTabsAtom);
      store.set(persistChatTabSessionAtom);
      void this.#publishOwnership();
    });
  }

  async #publishOwnership(): Promise<void> {
    try {
      const tabs = JSON.stringify(readOwnChatTabs());
      // A selection changes nothing here.
      if (tabs === this.#publishedTabs) return;
      // Noted before the call ends, so that a save in the meantime with the same tabs doesn't send
      // them twice.
      this.#publishedTabs = tabs;
      await publishChatTabOwnership(this.#tabs.window);
    } catch (error) {
      // No JSON text is empty, so the next save publishes again even with unchanged tabs. Nothing
      // retries before that.
      this.#publishedTabs = "";
      console.error("Failed to publish chat tab ownership", error);
    }
  }
}
