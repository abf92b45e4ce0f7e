/*
 * Renders the entries of a tab's menu for one chat and hands each click to the tab actions, the
 * grouping atom or the reopening hook. What is enabled comes from the tab order, read anew at each
 * render, and from the tabs closed so far.
 */
import { useAtom } from "jotai";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { MenuCheckItem, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { isMacPlatform } from "#ui/kit/platform.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { groupTabsByAppAtom } from "#ui/base/state/chat-tabs.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { ChatTabs } from "./services.ts";
import { useReopenClosedTab } from "./use-reopen-closed-tab.ts";

/** What the secondary button offers on a tab. */
export function ChatTabMenu({
  chat,
  tabs: { window, actions },
}: {
  chat: ChatListItem;
  tabs: ChatTabs;
}) {
  const { t } = useTranslator("chat");
  const { settings } = useSettings();
  const [isGrouped, setGrouped] = useAtom(groupTabsByAppAtom);
  const { reopenClosedTab, hasClosedTabs, lastClosedTab } = useReopenClosedTab();
  // Undefined when no tab was closed or when the chat is not in the window's list; the entry then
  // uses the label without a title.
  const closedTitle = window.getChats().find(({ id }) => id === lastClosedTab?.chatId)?.title;
  const order = actions.tabs();
  // With tabs of the apps 1, 1 and 2 this holds for each of them; with 1 and 1 there is nothing to
  // group. The check entry stays enabled while grouping is on, so that it can be switched off
  // after the other apps' tabs are gone.
  const hasSeveralApps = order.some(({ appId }) => appId !== chat.appId);
  const openInNewWindow = () =>
    void window.host.openEntityInNewWindow({ kind: "chat", id: chat.id }).catch(showError);

  return (
    <>
      {settings?.enableMultiWindow && (
        <MenuItem onClick={openInNewWindow}>{t("openChatInNewWindow")}</MenuItem>
      )}
      <MenuItem onClick={() => actions.close(chat.id)}>{t("closeTab")}</MenuItem>
      <MenuItem disabled={order.length < 2} onClick={() => actions.closeOthers(chat)}>
        {t("closeOtherTabs")}
      </MenuItem>
      <MenuItem disabled={order.at(-1)?.id === chat.id} onClick={() => actions.closeToRight(chat)}>
        {t("closeTabsToRight")}
      </MenuItem>
      <MenuSeparator />
      <MenuCheckItem
        checked={isGrouped}
        onCheckedChange={setGrouped}
        disabled={!hasSeveralApps && !isGrouped}
      >
        {t("groupTabsByApp")}
      </MenuCheckItem>
      <MenuItem
        disabled={!hasClosedTabs}
        shortcut={isMacPlatform() ? "shift+mod+t" : "mod+shift+t"}
        title={t("reopenClosedTabTooltip")}
        onClick={reopenClosedTab}
      >
        {closedTitle ? t("reopenClosedTabWithTitle", { title: closedTitle }) : t("reopenClosedTab")}
      </MenuItem>
    </>
  );
}
