import { useAtomValue } from "jotai";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";

/** Sends a ready-made prompt into the selected chat; without one it does nothing. */
export function useAskSelectedChat() {
  const chatId = useAtomValue(selectedChatIdAtom);
  const { streamMessage, isStreaming } = useChatStream();
  return {
    ask: (prompt: string) => streamMessage({ prompt, chatId }),
    canAsk: chatId !== null && !isStreaming,
  };
}
