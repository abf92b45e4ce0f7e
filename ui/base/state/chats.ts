import { atom } from "jotai";
import type { AgentTodo } from "#bridge/contracts/agent.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { withEntry } from "./collections.ts";
import { selectedChatIdAtom } from "./selection.ts";
import { shareUnchanged } from "./share-unchanged.ts";

// All maps are by chat.

/** A chat without an entry has not been loaded yet. */
export const chatMessagesAtom = atom<ReadonlyMap<number, readonly ChatMessage[]>>(new Map());

/** Replaces the messages of a chat. Those that are unchanged keep their identity, and so their views. */
export const replaceChatMessagesAtom = atom(
  null,
  (get, set, chatId: number, messages: readonly ChatMessage[]) => {
    const all = get(chatMessagesAtom);
    const shared = shareUnchanged(all.get(chatId), messages);
    set(chatMessagesAtom, withEntry(all, chatId, shared));
  },
);

/** Chats whose message list scrolls to its end once it has loaded. */
export const pendingScrollToBottomAtom = atom<ReadonlySet<number>>(new Set<number>());

/** What the agent works through in the current turn. */
export const chatTodosAtom = atom<ReadonlyMap<number, readonly AgentTodo[]>>(new Map());

/** The error that the user has closed, with the id of the turn that had ended before it. */
export const closedErrorsAtom = atom<ReadonlyMap<number, string>>(new Map());

/** What stands in the composer and was not sent. */
export const chatDraftInputsAtom = atom<ReadonlyMap<number, string>>(new Map());

/** The draft of the selected chat. Without one it reads as empty, and a written draft is lost. */
export const chatInputValueAtom = atom(
  (get) => {
    const chatId = get(selectedChatIdAtom);
    return chatId === null ? "" : (get(chatDraftInputsAtom).get(chatId) ?? "");
  },
  (get, set, update: string | ((draft: string) => string)) => {
    const chatId = get(selectedChatIdAtom);
    if (chatId === null) return;
    const draft = typeof update === "function" ? update(get(chatInputValueAtom)) : update;
    set(chatDraftInputsAtom, withEntry(get(chatDraftInputsAtom), chatId, draft));
  },
);
