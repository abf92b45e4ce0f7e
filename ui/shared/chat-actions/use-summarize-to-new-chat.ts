import { useStore } from "jotai";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "../chat-stream/use-chat-stream.ts";
import { useOpenNewChat } from "#ui/base/chat-tabs/use-open-new-chat.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

/** Continues the selected chat in a new one that starts from its summary. Never rejects. */
export function useSummarizeToNewChat(): { handleSummarize: () => Promise<void> } {
  const store = useStore();
  const openNewChat = useOpenNewChat();
  const { streamMessage } = useChatStream({ hasChatId: false });

  const handleSummarize = async () => {
    const appId = store.get(selectedAppIdAtom);
    const oldChatId = store.get(selectedChatIdAtom);
    if (appId === null || oldChatId === null) {
      console.error(appId === null ? "No app id found" : "No chat id found");
      return;
    }
    try {
      const { chatMode } = await ipcClient.chat.getChat(oldChatId);
      const chatId = await openNewChat({
        appId,
        initialChatMode: chatMode ?? undefined,
        fromChatId: oldChatId,
      });
      // Not translated: the host recognises this prompt and answers with the summary.
      streamMessage({ chatId, prompt: `Summarize from chat-id=${oldChatId}` });
    } catch (error) {
      showError(error);
    }
  };
  return { handleSummarize };
}
