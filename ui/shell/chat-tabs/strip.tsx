/*
 * Lays out the window's chat tabs in one measured row, puts those without space into a menu, and
 * turns drags and a shortcut into tab actions. The chat list and the order cells are merged into
 * the shown order, which is then cut at the number that fits. Drags that begin here are followed
 * in local state and reorder the tabs, while those from another window are known by their data
 * type and adopted by the row. Two components that draw nothing sit beside the row, one for the
 * shortcut and one that reveals a selected tab.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { type DragEvent, useLayoutEffect, useState } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { ContextMenu } from "#ui/kit/context-menu.tsx";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { chatTabOrderAtom } from "#ui/base/state/chat-tabs.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChatTab } from "./chat-tab.tsx";
import { tabOrder, visibleTabCount } from "./order.ts";
import { OverflowMenu } from "./overflow-menu.tsx";
import type { ChatTabs, ChatTabServices } from "./services.ts";
import { allChatsQuery } from "./session.ts";
import { currentWindowSessionId } from "#ui/base/chat-tabs/session-storage.ts";
import { chatIdAt } from "./presentations.ts";
import { ChatTabMenu } from "./tab-menu.tsx";
import { chatTabTransferType, readTransferData } from "./transfer-data.ts";
import { adoptTransferredChatTab } from "./transfer-destination.ts";
import { offerChatTab } from "./transfer-source.ts";
import { useChatTabs } from "./use-chat-tabs.ts";

interface ChatTabStripProps {
  /** The services of the first render count. */
  services?: ChatTabServices;
}

/**
 * Made once, so that the fallbacks stay the same objects from one render to the next.
 */
const noChats: readonly ChatListItem[] = [];
const noServices: ChatTabServices = {};

/** The chats that are open in this window. It takes all the space that its row has left. */
export function ChatTabStrip({ services = noServices }: ChatTabStripProps) {
  const { t } = useTranslator("chat");
  const isMultiWindow = useSettings().settings?.enableMultiWindow === true;
  const { apps } = useApps();
  const { data: chats = noChats } = useQuery(allChatsQuery);
  const cells = useAtomValue(chatTabOrderAtom);
  const tabs = useChatTabs(services);
  const { actions } = tabs;
  // Null while a tab of another window is dragged over, so the single tabs ignore it and the row
  // handles it.
  const [draggedId, setDraggedId] = useState<number | null>(null);
  const [width, measure] = useElementSize("clientWidth");

  const shown = tabOrder(chats, cells);
  // With a width of 660 and five tabs, four would fit alone, but the menu button leaves room for
  // three. While the width is 0, up to three are shown.
  const visibleCount = visibleTabCount(width, shown.length);
  // A closed chat is missing from `shown`, where its index of -1 would pass for visible, so it is
  // checked separately. Without a width, or for a chat that is not in the list yet, nothing counts
  // as hidden.
  const isHidden = (chatId: number) =>
    width > 0 &&
    chats.some(({ id }) => id === chatId) &&
    (cells.closedIds.has(chatId) || shown.findIndex(({ id }) => id === chatId) >= visibleCount);

  const appNameOf = (appId: number) =>
    apps.find(({ id }) => id === appId)?.name ?? t("home:shell.chatTabs.app", { appId });

  const startDrag = (event: DragEvent, chat: ChatListItem) => {
    const { dataTransfer: drag } = event;
    // A chat with pending files is not offered to other windows, but the drag goes on and can
    // still reorder the strip.
    if (isMultiWindow && services.hasPendingAttachments?.(chat.id))
      showError(t("moveTabAttachmentsBlocked"));
    else if (isMultiWindow && !offerChatTab(tabs, chat, drag)) {
      // Cancels the drag, and returns before the tab is marked as dragged.
      event.preventDefault();
      return;
    }
    drag.effectAllowed = "move";
    drag.setData("text/plain", String(chat.id));
    setDraggedId(chat.id);
  };

  // While something is dragged over the page, the browser reveals the types of its data but not
  // the content, so this goes by the type alone.
  const takesTransfers = (drag: DataTransfer) =>
    tabs.session.isReady && isMultiWindow && drag.types.includes(chatTabTransferType);
  const drop = (event: DragEvent) => {
    if (!takesTransfers(event.dataTransfer)) return;
    event.preventDefault();
    const transfer = readTransferData(event.dataTransfer);
    // A drop on one of the window's own tabs bubbles up to here too. It was a reordering, not a
    // transfer.
    if (transfer && transfer.sourceWindowSessionId !== currentWindowSessionId())
      void adoptTransferredChatTab(tabs, transfer.transferId);
  };

  return (
    <>
      <div
        ref={measure}
        className="flex h-full min-w-0 flex-1 items-end gap-1 [app-region:no-drag]"
        onDragOver={(event) => {
          // An element accepts drops only if it prevents the default of this event.
          if (takesTransfers(event.dataTransfer)) event.preventDefault();
        }}
        onDrop={drop}
      >
        {shown.slice(0, visibleCount).map((chat) => (
          <ContextMenu key={chat.id} menu={<ChatTabMenu chat={chat} tabs={tabs} />}>
            <ChatTab
              chat={chat}
              appName={appNameOf(chat.appId)}
              tabs={tabs}
              className={chat.id === draggedId ? "opacity-50" : undefined}
              draggable
              onDragStart={(event) => startDrag(event, chat)}
              onDragEnd={() => setDraggedId(null)}
              onDragOver={(event) => {
                if (draggedId !== null) event.preventDefault();
              }}
              onDrop={() => {
                // The count goes along because a drop rearranges only the visible tabs; those in
                // the menu keep their places.
                if (draggedId !== null) actions.reorder(draggedId, chat.id, visibleCount);
              }}
            />
          </ContextMenu>
        ))}
        {shown.length > visibleCount && (
          <OverflowMenu chats={shown.slice(visibleCount)} appNameOf={appNameOf} tabs={tabs} />
        )}
      </div>
      <RevealSelectedTab isHidden={isHidden} tabs={tabs} />
      {shown.length > 0 && <CloseTabShortcut tabs={tabs} />}
    </>
  );
}

/** Ctrl, or Cmd, with W closes the chat's tab. The window closes by it only when no tab is left. */
function CloseTabShortcut({ tabs: { actions, window } }: { tabs: ChatTabs }) {
  useKeyboardShortcut("w", commandModifier(), () => {
    // Goes by the address, not the selection: on the settings page a chat is still selected, but
    // must not be closed from there.
    const chatId = chatIdAt(window.router.latestLocation);
    // The selector matches both `dialog` and `alertdialog`, so an open one keeps the tab behind it
    // from closing.
    if (chatId !== null && !document.querySelector("[role$=dialog]")) actions.close(chatId);
  });
  return null;
}

/** Apart from the strip, so that a change of the selection renders only the two tabs concerned. */
function RevealSelectedTab({
  isHidden,
  tabs: { actions },
}: {
  isHidden: (chatId: number) => boolean;
  tabs: ChatTabs;
}) {
  const selectedId = useAtomValue(selectedChatIdAtom);
  // Becomes null again once the tab is visible, so hiding the same chat later triggers the effect
  // anew.
  const hiddenId = selectedId !== null && isHidden(selectedId) ? selectedId : null;
  // A layout effect runs before the browser paints, so the strip need not appear first without the
  // selected tab.
  useLayoutEffect(() => {
    if (hiddenId !== null) actions.reveal(hiddenId);
  }, [hiddenId, actions]);
  return null;
}
