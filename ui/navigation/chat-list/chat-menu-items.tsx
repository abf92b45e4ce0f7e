/*
 * Renders the rename and delete entries of a chat's menu as a bare fragment, so that a caller can
 * put entries of its own in front of them in the same menu. Neither entry changes anything itself:
 * both hand the whole chat to a callback.
 */
import { Pencil, Trash2 } from "lucide-react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ChatMenuItemsProps {
  chat: ChatListItem;
  onRename: (chat: ChatListItem) => void;
  onDelete: (chat: ChatListItem) => void;
}

/** What each list of chats offers for one of them. */
export function ChatMenuItems({ chat, onRename, onDelete }: ChatMenuItemsProps) {
  const { t } = useTranslator("chat");
  return (
    <>
      <MenuItem icon={<Pencil />} onClick={() => onRename(chat)}>
        {t("renameChat")}
      </MenuItem>
      <MenuSeparator />
      <MenuItem danger icon={<Trash2 />} onClick={() => onDelete(chat)}>
        {t("deleteChat")}
      </MenuItem>
    </>
  );
}
