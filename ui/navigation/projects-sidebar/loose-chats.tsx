/*
 * Shows the chats outside the user's own projects, with ways to start one, clear them all or act
 * on a single one. The chats come in from the parent, while the section asks useChats for the
 * failure and for the means to load again. New chats go through the host, which picks the project,
 * so the app list is refreshed when that project is not the known one. The rows are a component of
 * their own, which the search results use too.
 */
import { useAtomValue } from "jotai";
import { Ellipsis, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { AppListItem as App } from "#bridge/contracts/app.ts";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { ContextMenu } from "#ui/kit/context-menu.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChatAge } from "../chat-list/chat-age.tsx";
import { ChatMenuItems } from "../chat-list/chat-menu-items.tsx";
import { ClearAllChatsDialog } from "../chat-list/clear-all-chats-dialog.tsx";
import { useChatDialogs } from "../chat-list/use-chat-dialogs.tsx";
import { useClearChats } from "../chat-list/use-clear-chats.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { DatedName } from "./dated-name.tsx";
import { EmptyNote } from "#ui/shell/sidebar/group-label.tsx";
import { SidebarSection, SidebarSectionAction } from "#ui/shell/sidebar/section.tsx";

/**
 * The project may be undefined, and the section still works: a chat can be started, and the label
 * of the section stands in for the project's name in the clearing dialog.
 */
interface LooseChatsProps {
  /** The project that holds them. */
  project: App | undefined;
  chats: readonly ChatListItem[];
  /**
   * Matters only while there are no chats and no failure; chats already there are shown
   * regardless.
   */
  isLoading: boolean;
}

/** The chats that belong to no project of the user. */
export function LooseChats({ project, chats, isLoading }: LooseChatsProps) {
  const { t } = useTranslator("home");
  const { selectNewChat } = useSelectChat();
  // Supplies the failure and the reload, not the rows, which are the ones passed in.
  const { failure, invalidateChats } = useChats(project?.id);
  const { refreshApps } = useApps();
  // Null stands for a missing project. The result carries the check for the menu entry, the
  // handler that asks first, and the props of the dialog.
  const clearing = useClearChats(project?.id ?? null, {
    cleared: t("navigation.projectsSidebar.chatHistoryCleared"),
    failed: (error) =>
      errorMessage(error) || t("navigation.projectsSidebar.failedClearChatHistory"),
  });

  const startChat = async () => {
    try {
      // The creation is passed as a callback, so selectNewChat gets the chat it has to select from
      // the same call that makes it.
      await selectNewChat(async () => {
        const chat = await ipcClient.chat.createChatInDefaultProject();
        // The chat exists by now, so the list is marked stale in order to include it.
        invalidateChats();
        // The host creates a project that is missing.
        if (chat.appId !== project?.id) void refreshApps();
        return chat;
      });
    } catch (error) {
      // The message may be empty; a separate text without a gap for the reason is used then.
      const reason = errorMessage(error);
      showError(
        reason
          ? t("navigation.projectsSidebar.failedCreateNewChat", { reason })
          : t("navigation.projectsSidebar.failedCreateNewChat2"),
      );
    }
  };
  // With no chats, a failure comes before the loading status, and that before the empty note. With
  // chats present none of the three is drawn, so a failed reload does not hide the rows.
  return (
    <SidebarSection
      id="chats"
      label={t("navigation.projectsSidebar.chats")}
      actions={
        <>
          <SidebarSectionAction
            title={t("navigation.projectsSidebar.newChat")}
            onClick={onFirstClick(startChat)}
          >
            <Plus />
          </SidebarSectionAction>
          <Menu
            align="end"
            trigger={
              <SidebarSectionAction title={t("navigation.projectsSidebar.chatActions")}>
                <Ellipsis />
              </SidebarSectionAction>
            }
          >
            <MenuItem
              danger
              icon={<Trash2 />}
              disabled={!clearing.canClear}
              onClick={clearing.askToClear}
            >
              {t("navigation.projectsSidebar.clearHistory")}
            </MenuItem>
          </Menu>
          <ClearAllChatsDialog
            {...clearing.dialog}
            appName={project?.name ?? t("navigation.projectsSidebar.chats")}
          />
        </>
      }
    >
      {chats.length === 0 && failure && (
        <LoadFailure
          title={t("chat:errorLoadingChats")}
          error={failure}
          onRetry={invalidateChats}
        />
      )}
      {chats.length === 0 && !failure && (
        <EmptyNote>
          {isLoading ? (
            <Status variant="busy">{t("navigation.projectsSidebar.loadingChats")}</Status>
          ) : (
            t("navigation.projectsSidebar.noConversationsYet")
          )}
        </EmptyNote>
      )}
      <LooseChatRows chats={chats} />
    </SidebarSection>
  );
}

/** There may be hundreds, so all share one context menu. */
export function LooseChatRows({ chats }: { chats: readonly ChatListItem[] }) {
  // Another namespace than the section's, for the title of a chat that has none.
  const { t } = useTranslator("chat");
  const { selectChat } = useSelectChat();
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const selectedChatId = useAtomValue(selectedChatIdAtom);
  // The dialogs get the project of the first chat for the whole list, so the chats passed in
  // should share one project. An empty list gives null.
  const { dialogs, ...actions } = useChatDialogs(chats[0]?.appId ?? null);
  // The chat that was right-clicked last. Until then it is null and the menu has no content.
  const [menuChat, setMenuChat] = useState<ChatListItem | null>(null);
  // The event reaches the row first and then bubbles to the shared menu around it, so a
  // right-click on the third row sets that chat as the menu's subject. The dialogs stand outside
  // the menu, so they do not depend on its content staying mounted.
  return (
    <>
      <ContextMenu menu={menuChat && <ChatMenuItems chat={menuChat} {...actions} />}>
        <div>
          {chats.map((chat) => (
            <NavRow
              key={chat.id}
              active={chat.id === selectedChatId && chat.appId === selectedAppId}
              onClick={() => selectChat({ chatId: chat.id, appId: chat.appId })}
              onContextMenu={() => setMenuChat(chat)}
            >
              <DatedName name={chat.title || t("newChat")} age={<ChatAge chat={chat} />} />
            </NavRow>
          ))}
        </div>
      </ContextMenu>
      {dialogs}
    </>
  );
}
