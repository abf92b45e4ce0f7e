/*
 * Shows the notice for a deleted chat, with a button for a new one, and publishes the chat's id in
 * `shownDeletedChatAtom` for as long as the notice is mounted for it.
 */
import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { useChatActions } from "#ui/navigation/chat-list/use-chat-actions.ts";
import { shownDeletedChatAtom, useDraftText } from "#ui/shared/drafts.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Stands for a chat that was deleted, perhaps in another window while this one showed it. */
export function DeletedChat({ chatId, appId }: { chatId: number; appId: number | null }) {
  const { t } = useTranslator("chat");
  const draft = useDraftText(chatId);
  const { startChat } = useChatActions(appId);
  const setShownDeletedChat = useSetAtom(shownDeletedChatAtom);

  // When the id changes from 5 to 6, the cleanup writes null before the effect writes 6, so the
  // atom never keeps the id of a chat no longer shown.
  useEffect(() => {
    setShownDeletedChat(chatId);
    return () => setShownDeletedChat(null);
  }, [chatId, setShownDeletedChat]);

  return (
    <EmptyState
      className="h-full justify-center"
      title={t("chatIsDeleted")}
      action={<Button onClick={onFirstClick(startChat)}>{t("newChat")}</Button>}
    >
      {draft && t("deletedChatDraft")}
    </EmptyState>
  );
}
