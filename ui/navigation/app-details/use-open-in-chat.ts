import { useRef, useState } from "react";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useChats } from "#ui/base/data/use-chats.ts";

/** Opens the newest chat of an app; one that has none gets its first. */
export function useOpenInChat(appId: number) {
  const { chats, loading } = useChats(appId);
  const { selectChat } = useSelectChat();
  const createChat = useCreateChat();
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
        chatId = await createChat({ appId });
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
