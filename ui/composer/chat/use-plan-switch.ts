import { atom, useAtom, useStore } from "jotai";
import { useEffect } from "react";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { useChatRef } from "#ui/base/hooks/use-chat-state.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";

const chatsSwitchedToPlanAtom = atom<ReadonlySet<number>>(new Set<number>());

/**
 * Notices that a running conversation was switched to plan mode: its next prompt starts a new chat.
 * `mode` is null while the chat loads.
 */
export function usePlanSwitch(chatId: number, mode: ChatMode | null) {
  const store = useStore();
  const [switched, setSwitched] = useAtom(chatsSwitchedToPlanAtom);
  const lastModeRef = useChatRef<ChatMode | null>(chatId, null);

  useEffect(() => {
    const isSwitch =
      lastModeRef.current !== null && lastModeRef.current !== "plan" && mode === "plan";
    lastModeRef.current = mode;
    if (isSwitch && store.get(chatMessagesAtom).get(chatId)?.length)
      setSwitched((chats) => withMember(chats, chatId));
  }, [chatId, lastModeRef, mode, store, setSwitched]);

  return {
    isPending: mode === "plan" && switched.has(chatId),
    setPending: (isPending: boolean) =>
      setSwitched((chats) => (isPending ? withMember : withoutMember)(chats, chatId)),
  };
}
