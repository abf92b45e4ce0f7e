import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { chatMessagesAtom } from "../state/chats.ts";

const noMessages: readonly ChatMessage[] = [];

/** The messages of a chat, oldest first. The view renders again with every streamed piece. */
export function useChatMessages(chatId: number | null | undefined): readonly ChatMessage[] {
  return useChatMessagesSelector(chatId, orNone);
}

/** False until the chat's messages have been loaded; a loaded chat may have none. */
export function useHasChatMessages(chatId: number | null | undefined): boolean {
  return useChatMessagesSelector(chatId, isLoaded);
}

/** Renders again only when the result changes. `select` must keep its identity. */
export function useChatMessagesSelector<Result>(
  chatId: number | null | undefined,
  select: (messages: readonly ChatMessage[] | undefined) => Result,
): Result {
  const selected = useMemo(
    () => atom((get) => select(chatId ? get(chatMessagesAtom).get(chatId) : undefined)),
    [chatId, select],
  );
  return useAtomValue(selected);
}

const orNone = (messages: readonly ChatMessage[] | undefined) => messages ?? noMessages;
const isLoaded = (messages: readonly ChatMessage[] | undefined) => messages !== undefined;
