import { atom, useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { useChatRef } from "#ui/base/hooks/use-chat-state.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";

/** The chats that were switched to plan mode, each with the new chat that is being made for its plan. */
const chatsSwitchedToPlanAtom = atom<ReadonlyMap<number, Promise<number> | null>>(new Map());

/**
 * Notices that a running conversation was switched to plan mode: its next prompt starts a new chat.
 * `mode` is null while the chat loads.
 */
export function usePlanSwitch(chatId: number, mode: ChatMode | null) {
  const store = useStore();
  const switched = useAtomValue(chatsSwitchedToPlanAtom);
  const lastModeRef = useChatRef<ChatMode | null>(chatId, null);

  useEffect(() => {
    const isSwitch =
      lastModeRef.current !== null && lastModeRef.current !== "plan" && mode === "plan";
    lastModeRef.current = mode;
    if (isSwitch && store.get(chatMessagesAtom).get(chatId)?.length)
      store.set(chatsSwitchedToPlanAtom, (chats) => withEntry(chats, chatId, null));
  }, [chatId, lastModeRef, mode, store]);

  return {
    isPending: mode === "plan" && switched.has(chatId),
    /** The new chat, for all prompts that are sent until it is there; null when they stay here. */
    takeNewChat(create: () => Promise<number>): Promise<number> | null {
      const chats = store.get(chatsSwitchedToPlanAtom);
      if (mode !== "plan" || !chats.has(chatId)) return null;
      const known = chats.get(chatId);
      if (known) return known;
      const created = create();
      store.set(chatsSwitchedToPlanAtom, withEntry(chats, chatId, created));
      created.then(
        () => store.set(chatsSwitchedToPlanAtom, (all) => withoutEntry(all, chatId)),
        () => store.set(chatsSwitchedToPlanAtom, (all) => withEntry(all, chatId, null)),
      );
      return created;
    },
  };
}
