/*
 * Connects the general search dialog to the chats of an app. The typed text becomes a query, the
 * query fetches hits over IPC, and the hits, or the full list while the query is blank, are mapped
 * to the entries of the dialog. A chosen entry comes back as an id and is looked up in the same
 * list.
 */
import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { foundText } from "#ui/base/data/found-text.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTextSearch } from "#ui/base/data/use-text-search.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SearchDialog } from "../search/search-dialog.tsx";
import { useSearchText } from "../search/use-search-text.ts";

interface ChatSearchDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * With null a search finds nothing, but `allChats` is still shown and can be chosen from.
   */
  appId: number | null;
  onSelectChat: (chat: { chatId: number; appId: number }) => void;
  /** Shown while nothing is typed. */
  allChats: readonly ChatListItem[];
}

/** Finds a chat of an app by its title or by what was said in it. */
export function ChatSearchDialog({
  appId,
  onSelectChat,
  allChats,
  ...dialog
}: ChatSearchDialogProps) {
  const { t } = useTranslator("home");
  // `query` can differ from what is typed. Until they agree the dialog counts as searching, so
  // that hits for an earlier text do not pass for the final result.
  const { query, text } = useSearchText();
  const { chats: hits, loading } = useChatSearch(appId, query);
  // A query of blanks counts as no query: "  " shows `allChats`, not the hits.
  const chats = query.trim() ? hits : allChats;
  return (
    <SearchDialog
      {...dialog}
      {...text}
      isSearching={loading || query !== text.typed}
      placeholder={t("navigation.chatList.searchChats")}
      heading={t("navigation.chatList.chats")}
      entries={chats.map((chat) => ({
        id: chat.id,
        title: chat.title || t("navigation.chatList.untitledChat"),
        content: "matchedMessageContent" in chat ? chat.matchedMessageContent : null,
      }))}
      onSelect={(chatId) => {
        // The dialog returns just the id, but the caller also needs the app, which is taken from
        // the chat itself and not from the `appId` prop.
        const chat = chats.find(({ id }) => id === chatId);
        if (chat) onSelectChat({ chatId, appId: chat.appId });
      }}
    />
  );
}

/** Searches the titles and messages of an app's chats. */
function useChatSearch(appId: number | null, query: string) {
  const { hits, loading } = useTextSearch(query, {
    queryKey: queryKeys.chats.search({ appId, query }),
    search: async () => {
      // Without an app there is nothing to ask the host for, so the result is empty and no call is
      // made.
      const found = appId === null ? [] : await ipcClient.chat.searchChats({ appId, query });
      return found.map((chat) => ({
        ...chat,
        matchedMessageContent:
          chat.matchedMessageContent && foundText(chat.matchedMessageContent, query),
      }));
    },
  });
  return { chats: hits, loading };
}
