/*
 * Carries out what the user does with the chat tabs of a window: opening, closing, moving and
 * marking them. The state lives in atoms of the window's store, so each action reads it afresh and
 * writes it back there. Actions that depend on position start from the order that `tabs` works
 * out. The closing methods differ only in which chats they pick and which one may follow; a shared
 * private method does the rest.
 */
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import {
  chatsWithNewsAtom,
  chatTabOrderAtom,
  closeChatTabsAtom,
  closedChatTabsAtom,
  focusChatTabAtom,
  groupTabsByAppAtom,
  openChatTabAtom,
  persistChatTabSessionAtom,
  setOpenChatTabsAtom,
} from "#ui/base/state/chat-tabs.ts";
import { keepMembers, withMember, withoutMember } from "#ui/base/state/collections.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { moveTabToFront, neighbourOf, reorderVisibleTabs, tabOrder } from "./order.ts";
import { chatIdAt, type ChatTabPresentations } from "./presentations.ts";
import { selectChat } from "#ui/base/chat-tabs/select-chat.ts";
import type { ChatTabWindow } from "./services.ts";

type Chat = Pick<ChatListItem, "id" | "appId">;

/** What happens to the tabs of a window. */
export class ChatTabActions {
  readonly #window: ChatTabWindow;
  readonly #presentations: ChatTabPresentations;

  constructor(window: ChatTabWindow, presentations: ChatTabPresentations) {
    this.#window = window;
    this.#presentations = presentations;
  }

  /** In the order in which they stand in the window. */
  tabs(): ChatListItem[] {
    return tabOrder(this.#window.getChats(), this.#window.store.get(chatTabOrderAtom));
  }

  /** Opens a chat as the user left it; its tab keeps its place. */
  activate(chat: Chat): void {
    const { store, router } = this.#window;
    // Comes before the early return, so that a press on the tab of the chat already shown clears
    // its mark too.
    store.set(chatsWithNewsAtom, (chats) => withoutMember(chats, chat.id));
    // Both have to agree, since a chat stays selected while another page is open, and its tab must
    // then lead back to it. A tab calls this on pointer down and again on select; the second call
    // normally ends here.
    const isShown =
      store.get(selectedChatIdAtom) === chat.id && chatIdAt(router.latestLocation) === chat.id;
    if (isShown) return;
    store.set(openChatTabAtom, chat.id);
    this.select(chat);
    store.set(persistChatTabSessionAtom);
  }

  select(chat: Chat): void {
    this.#presentations.switchTo(chat);
    selectChat(this.#window, { chatId: chat.id, appId: chat.appId, preserveTabOrder: true });
  }

  /** Leaves the window without a chat. */
  clearSelection(): void {
    const { store, router } = this.#window;
    store.set(selectedChatIdAtom, null);
    void router.navigate({ to: "/" });
  }

  close(chatId: number): void {
    // The neighbour is looked up while the tab is still in the list. The last remaining tab has
    // none, and closing it leaves the window without a chat if it was selected.
    this.#close([chatId], neighbourOf(this.tabs(), chatId));
  }

  closeOthers(chat: Chat): void {
    const others = this.tabs().filter(({ id }) => id !== chat.id);
    this.#close(
      others.map(({ id }) => id),
      chat,
    );
  }

  closeToRight(chat: Chat): void {
    const ids = this.tabs().map(({ id }) => id);
    // With tabs 1, 2, 3, 4 and chat 2, the slice starts at index 2 and takes 3 and 4.
    const closed = ids.slice(ids.indexOf(chat.id) + 1);
    const selected = this.#window.store.get(selectedChatIdAtom);
    // A `next` would also be selected in a window that shows no chat. It is passed only when the
    // selected chat is among the closed ones, so such a window stays as it is.
    this.#close(closed, selected !== null && closed.includes(selected) ? chat : undefined);
  }

  /** `next` is selected if the window would show a closed chat, or shows none. */
  #close(chatIds: readonly number[], next: Chat | undefined): void {
    const { store, getChats } = this.#window;
    // The atom wants the app of each chat as well, which the bare ids don't give.
    const closed = getChats().filter(({ id }) => chatIds.includes(id));
    store.set(chatsWithNewsAtom, (news) => keepMembers(news, (id) => !chatIds.includes(id)));
    store.set(
      closeChatTabsAtom,
      closed.map(({ id, appId }) => ({ chatId: id, appId })),
    );
    const selected = store.get(selectedChatIdAtom);
    const isSelectionClosed = selected !== null && chatIds.includes(selected);
    // Closing 3 of 1, 2, 3, 4 selects 4 if 3 was selected, and changes nothing if 1 was.
    if (next && (selected === null || isSelectionClosed)) this.select(next);
    else if (isSelectionClosed) this.clearSelection();
    for (const chatId of chatIds) this.#presentations.forget(chatId);
  }

  moveToFront(chatId: number): void {
    const ids = this.tabs().map(({ id }) => id);
    this.#window.store.set(setOpenChatTabsAtom, moveTabToFront(ids, chatId));
  }

  /** For a selected chat whose tab was closed, or has no space where it stands. */
  reveal(chatId: number): void {
    const { store } = this.#window;
    if (store.get(closedChatTabsAtom).has(chatId)) store.set(focusChatTabAtom, chatId);
    else this.moveToFront(chatId);
  }

  /** Drops one tab on another. A new order of the user's own ends the one by apps. */
  reorder(draggedId: number, targetId: number, visibleCount: number): void {
    const { store } = this.#window;
    const ids = this.tabs().map(({ id }) => id);
    const order = reorderVisibleTabs(ids, visibleCount, draggedId, targetId);
    // A drop that leaves each tab in its place writes nothing, so the grouping by app survives it.
    if (order.every((id, index) => id === ids[index])) return;
    store.set(setOpenChatTabsAtom, order);
    store.set(groupTabsByAppAtom, false);
  }

  noteStreamFinished(chatId: number): void {
    const { store } = this.#window;
    // Only the selection counts here, not the page: the selected chat gets no mark even while
    // another page is open.
    if (store.get(selectedChatIdAtom) !== chatId)
      store.set(chatsWithNewsAtom, (chats) => withMember(chats, chatId));
  }
}
