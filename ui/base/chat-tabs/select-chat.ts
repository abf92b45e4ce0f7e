import { type RegisteredRouter, useRouter } from "@tanstack/react-router";
import { useStore } from "jotai";
import { useCallback } from "react";
import { flushSync } from "react-dom";
import { isUserBusy } from "../main-content.ts";
import { focusChatTabAtom, markChatTabOpenAtom, openChatTabAtom } from "../state/chat-tabs.ts";
import { chatDraftInputsAtom, pendingScrollToBottomAtom } from "../state/chats.ts";
import { withEntry, withMember } from "../state/collections.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "../state/selection.ts";
import type { WindowStateStore } from "../state/store.ts";
import { useTranslator } from "../translations/translator.ts";
import { catchTyping } from "./catch-typing.ts";

export interface ChatToSelect {
  chatId: number;
  appId: number;
  /** Otherwise the chat's tab comes to the front. */
  preserveTabOrder?: boolean;
  scrollToBottom?: boolean;
}

/** Opens a chat in this window. */
export function selectChat(
  { store, router }: { store: WindowStateStore; router: RegisteredRouter },
  { chatId, appId, preserveTabOrder, scrollToBottom }: ChatToSelect,
): void {
  if (scrollToBottom) store.set(pendingScrollToBottomAtom, (chats) => withMember(chats, chatId));
  store.set(selectedChatIdAtom, chatId);
  store.set(selectedAppIdAtom, appId);
  store.set(markChatTabOpenAtom, chatId);
  if (!preserveTabOrder) store.set(focusChatTabAtom, chatId);
  void router.navigate({ to: "/chat", search: { id: chatId, appId } });
}

/**
 * Whether the user is writing somewhere else than in this chat by now. Then the chat to which it led
 * only gets a tab, or the rest of his sentence would go there.
 */
export function isWritingElsewhere(router: RegisteredRouter, chatId: number | null): boolean {
  const { pathname, search } = router.state.location;
  const isThere = pathname === "/chat" && "id" in search && search.id === chatId;
  return !isThere && isUserBusy();
}

/** At once: the next key may come before React would render by itself. */
function addToDraft(store: WindowStateStore, chatId: number, text: string): void {
  flushSync(() =>
    store.set(chatDraftInputsAtom, (drafts) =>
      withEntry(drafts, chatId, (drafts.get(chatId) ?? "") + text),
    ),
  );
}

export function useSelectChat() {
  const { t } = useTranslator("chat");
  const store = useStore();
  const router = useRouter();
  const select = useCallback(
    (chat: ChatToSelect) => selectChat({ store, router }, chat),
    [store, router],
  );
  /**
   * For a chat that took a while to make. Where the user has left the page meanwhile, and may be typing
   * elsewhere, it only gets a tab.
   */
  const selectFrom = useCallback(
    (page: string, chat: ChatToSelect) => {
      if (router.state.location.href === page) select(chat);
      else store.set(openChatTabAtom, chat.chatId);
    },
    [store, router, select],
  );
  /** Makes a chat and selects it like that. What the user types meanwhile begins its draft. */
  const selectNew = async (make: () => Promise<ChatToSelect>): Promise<number> => {
    const { href } = router.state.location;
    const typing = catchTyping(t("newChat"));
    try {
      const chat = await make();
      selectFrom(href, chat);
      void typing.text.then((text) => text && addToDraft(store, chat.chatId, text));
      return chat.chatId;
    } catch (error) {
      typing.stop();
      throw error;
    }
  };
  return { selectChat: select, selectChatFrom: selectFrom, selectNewChat: selectNew };
}
