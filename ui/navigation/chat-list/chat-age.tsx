import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Age } from "#ui/shared/age.tsx";
import { useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";

/** When a chat began, or that it waits for the user. */
export function ChatAge({ chat: { id, createdAt } }: { chat: ChatListItem }) {
  const { t } = useTranslator("chat");
  if (!useIsWaitingForUser(id)) return <Age of={createdAt} />;
  return <span className="text-accent">{t("waitingForYou")}</span>;
}
