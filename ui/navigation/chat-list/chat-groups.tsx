import { useAtomValue } from "jotai";
import { useDeferredValue, useMemo, useState } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useNow } from "#ui/base/hooks/use-now.ts";
import { GroupLabel } from "#ui/shell/sidebar/group-label.tsx";
import { ChatRow } from "./chat-row.tsx";
import { groupChats } from "./group-chats.ts";

interface ChatGroupsProps {
  chats: readonly ChatListItem[];
  // The callbacks stay the same from one render to the next, or every row is rendered again.
  onSelect: (chat: { chatId: number; appId: number }) => void;
  onRename: (chat: ChatListItem) => void;
  onDelete: (chat: ChatListItem) => void;
}

/** As many as a window usually has room for. The others follow when it has been painted. */
const firstRows = 30;

/** Chats under the headings of their age. */
export function ChatGroups({ chats, ...actions }: ChatGroupsProps) {
  const { t } = useTranslator("chat");
  const selectedChatId = useAtomValue(selectedChatIdAtom);
  const now = useNow();
  const groups = useMemo(() => groupChats(chats, new Date(now)), [chats, now]);
  const [announcement, setAnnouncement] = useState("");
  const rowLimit = useDeferredValue(Infinity, firstRows);
  return (
    <>
      {/* One list for all groups: a row that moves to another group stays the same and keeps the focus. */}
      {groups
        .flatMap((group) => [
          <GroupLabel key={group.label} className="mt-2">
            {t(group.label)}
          </GroupLabel>,
          ...group.chats.map((chat) => (
            <ChatRow
              key={chat.id}
              chat={chat}
              title={chat.title || t("newChat")}
              isSelected={chat.id === selectedChatId}
              announce={setAnnouncement}
              {...actions}
            />
          )),
        ])
        .slice(0, rowLimit)}
      <p role="status" className="sr-only">
        {announcement}
      </p>
    </>
  );
}
