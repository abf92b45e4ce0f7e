import { useRef, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useSelectChat } from "#ui/shell/chat-tabs/select-chat.ts";
import { showError } from "#ui/shell/toasts/toasts.tsx";
import { useChats } from "#ui/shell/data/use-chats.ts";

/** Opens the newest chat of an app; one that has none gets its first. */
export function useOpenInChat(appId: number) {
  const { chats, loading, invalidateChats } = useChats(appId);
  const { selectChat } = useSelectChat();
  const [isOpening, setOpening] = useState(false);
  // Set before anything is rendered again, so that a double click creates one chat.
  const isBusy = useRef(false);

  const open = async () => {
    if (isBusy.current) return;
    isBusy.current = true;
    setOpening(true);
    try {
      let chatId = chats[0]?.id;
      if (chatId === undefined) {
        chatId = await ipcClient.chat.createChat({ appId });
        invalidateChats();
      }
      selectChat({ chatId, appId });
    } catch (error) {
      showError(error);
    } finally {
      isBusy.current = false;
      setOpening(false);
    }
  };
  return { openInChat: () => void open(), isDisabled: loading || isOpening };
}
