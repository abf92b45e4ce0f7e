/*
 * Puts together the chat list of the selected app: a head with buttons, the scrolling list, and
 * the dialogs for searching, renaming and deleting. The app id is read once from the shared atom
 * and handed to the hooks and the search, so they all speak of the same app. A chat chosen in the
 * list or in the search goes through one callback, which opens it and closes the search.
 */
import { useAtomValue } from "jotai";
import { ArrowLeft, Ellipsis, Plus, Search, Trash2 } from "lucide-react";
import { useCallback, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { Avatar } from "#ui/kit/avatar.tsx";
import { Button } from "#ui/kit/button.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { initialsOf } from "#ui/shared/avatar.ts";
import { type ChatToSelect, useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { ChatGroups } from "./chat-groups.tsx";
import { ChatSearchDialog } from "./chat-search-dialog.tsx";
import { ClearAllChatsDialog } from "./clear-all-chats-dialog.tsx";
import { useChatActions } from "./use-chat-actions.ts";
import { useChatDialogs } from "./use-chat-dialogs.tsx";
import { useClearChats } from "./use-clear-chats.ts";

interface ChatListPanelProps {
  showViewAllAppsButton: boolean;
  onViewAllApps: () => void;
}

/** The chats of the selected app, in the sidebar. It fills the height of its place and scrolls. */
export function ChatListPanel({ showViewAllAppsButton, onViewAllApps }: ChatListPanelProps) {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  // Empty while no app is selected or the selected one is not among the loaded apps. The heading,
  // the avatar and the dialog for clearing all use it.
  const appName = useApps().apps.find(({ id }) => id === appId)?.name ?? "";
  const { chats, loading, failure, invalidateChats } = useChats(appId);
  const { startChat } = useChatActions(appId);
  const { selectChat } = useSelectChat();
  // The text for success is ready at render, while the one for failure is a function because it
  // has to include the error.
  const clearing = useClearChats(appId, {
    cleared: t("allChatsCleared"),
    failed: (error) => t("failedClearAllChats", { error: errorMessage(error) }),
  });
  // Kept here because the button toggles it and openChat resets it. The search dialog stays
  // rendered while closed, which lets its text outlive a closing.
  const [isSearchOpen, setSearchOpen] = useState(false);
  // The callbacks and the dialogs belong together: the elements have to be rendered below for a
  // rename or a deletion to show anything.
  const { onRename, onDelete, dialogs } = useChatDialogs(appId);

  // ChatGroups needs callbacks that stay the same between renders. This one changes only when
  // selectChat does, as React keeps the state setter constant. When the choice comes from the
  // list, closing the search changes nothing.
  const openChat = useCallback(
    (chat: ChatToSelect) => {
      selectChat(chat);
      setSearchOpen(false);
    },
    [selectChat, setSearchOpen],
  );
  // Chats that are there are shown even after a failed reload. Without chats the failure comes
  // before the plain text, so an error is not told as an empty list, and loading has its own
  // words. onFirstClick keeps a double click from starting two chats. The menu is tied to a
  // selected app, because clearing needs one, and its entry is disabled as long as canClear is
  // false.
  return (
    <div className="flex h-full flex-col">
      <div className="flex shrink-0 flex-col gap-2 px-2 py-1">
        {showViewAllAppsButton && (
          <div className="flex h-control items-center gap-1.5">
            <IconButton
              size="sm"
              label={t("viewAllApps")}
              onClick={onViewAllApps}
              className="icon-16"
            >
              <ArrowLeft />
            </IconButton>
            <Avatar initials={initialsOf(appName)} />
            <Tooltip text={appName}>
              <h2 className="own-direction truncate font-semibold">{appName}</h2>
            </Tooltip>
          </div>
        )}
        <div className="flex items-center gap-0.5">
          <Button size="sm" onClick={onFirstClick(startChat)} className="mr-1">
            <Plus />
            {t("newChat")}
          </Button>
          <IconButton
            size="sm"
            label={t("searchChats")}
            onClick={() => setSearchOpen(!isSearchOpen)}
          >
            <Search />
          </IconButton>
          {appId !== null && (
            <Menu
              trigger={
                <IconButton size="sm" label={t("chatListActions")}>
                  <Ellipsis />
                </IconButton>
              }
            >
              <MenuItem
                danger
                icon={<Trash2 />}
                disabled={!clearing.canClear}
                onClick={clearing.askToClear}
              >
                {t("clearAllChats")}
              </MenuItem>
            </Menu>
          )}
        </div>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto pb-2 pl-2 [scrollbar-gutter:stable]">
        {chats.length > 0 ? (
          <ChatGroups chats={chats} onSelect={openChat} onRename={onRename} onDelete={onDelete} />
        ) : failure ? (
          <LoadFailure title={t("errorLoadingChats")} error={failure} onRetry={invalidateChats} />
        ) : (
          <p className="px-2 py-3 text-small text-3">
            {loading ? t("loadingChats") : t("noChatsFound")}
          </p>
        )}
      </div>
      <ChatSearchDialog
        open={isSearchOpen}
        onOpenChange={setSearchOpen}
        appId={appId}
        onSelectChat={openChat}
        allChats={chats}
      />
      <ClearAllChatsDialog {...clearing.dialog} appName={appName} />
      {dialogs}
    </div>
  );
}
