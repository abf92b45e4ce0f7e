import { useStore } from "jotai";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { useChatActions } from "#ui/navigation/chat-list/use-chat-actions.ts";
import { useDraftText, writeDraftText } from "#ui/shared/drafts.ts";
import { homeChatInputValueAtom } from "#ui/base/state/composer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Stands for a chat that was deleted, perhaps in another window while this one showed it. */
export function DeletedChat({ chatId, appId }: { chatId: number; appId: number | null }) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const draft = useDraftText(chatId);
  const { startChat } = useChatActions(appId);

  const goOn = async () => {
    // Without an app this leads to the home screen.
    if (appId === null && draft) store.set(homeChatInputValueAtom, draft);
    const newChatId = await startChat();
    if (newChatId !== undefined && draft) writeDraftText(store, newChatId, draft);
  };

  return (
    <EmptyState
      className="h-full justify-center"
      title={t("chatIsDeleted")}
      action={<Button onClick={onFirstClick(goOn)}>{t("newChat")}</Button>}
    >
      {draft && t("deletedChatDraft")}
    </EmptyState>
  );
}
