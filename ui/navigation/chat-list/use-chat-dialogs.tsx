/*
 * Holds the rename and delete dialogs once for a whole list, so that the rows need none of their
 * own. A row's callback stores its chat, which mounts the matching dialog; closing sets the state
 * back to null and unmounts it.
 */
import { useState } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DeleteChatDialog } from "./delete-chat-dialog.tsx";
import { RenameChatDialog } from "./rename-chat-dialog.tsx";
import { useChatActions } from "./use-chat-actions.ts";

/** What the menu of a chat leads to, for all rows of a list. */
export function useChatDialogs(appId: number | null) {
  const { t } = useTranslator("chat");
  const { invalidateChats } = useChats(appId);
  const { deleteChat } = useChatActions(appId);
  // Null means closed. As the dialog is mounted for the chat stored here, it starts with that
  // chat's title and not with text left from an earlier one.
  const [renamed, setRenamed] = useState<ChatListItem | null>(null);
  const [deleted, setDeleted] = useState<ChatListItem | null>(null);
  const dialogs = (
    <>
      {renamed && (
        <RenameChatDialog
          isOpen
          chatId={renamed.id}
          currentTitle={renamed.title ?? ""}
          onOpenChange={() => setRenamed(null)}
          onRename={invalidateChats}
        />
      )}
      {deleted && (
        <DeleteChatDialog
          isOpen
          chatTitle={deleted.title || t("newChat")}
          onOpenChange={() => setDeleted(null)}
          onConfirmDelete={() => void deleteChat(deleted.id)}
        />
      )}
    </>
  );
  // The state setters serve directly as callbacks. React keeps their identity, so they do not make
  // memoized rows render again. The caller has to render `dialogs` itself.
  return { onRename: setRenamed, onDelete: setDeleted, dialogs };
}
