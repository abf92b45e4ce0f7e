import { useRef, useState } from "react";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { useOpenNewChat } from "#ui/base/chat-tabs/use-open-new-chat.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useChats } from "#ui/base/data/use-chats.ts";

/** Opens the newest chat of an app; one that has none gets its first. */
export function useOpenInChat(appId: number) {
  const { chats, loading } = useChats(appId);
  const { selectChat } = useSelectChat();
  const openNewChat = useOpenNewChat();
  const [isOpening, setOpening] = useState(false);
  // Set before anything is rendered again, so that a double click creates one chat.
  const isBusy = useRef(false);

  const open = async () => {
    if (isBusy.current) return;
    isBusy.current = true;
    setOpening(true);
    try {
      const [newest] = chats;
      if (newest) selectChat({ chatId: newest.id, appId });
      else await openNewChat({ appId });
    } catch (error) {
      showError(error);
    } finally {
      isBusy.current = false;
      setOpening(false);
    }
  };
  return { openInChat: () => void open(), isDisabled: loading || isOpening };
}
