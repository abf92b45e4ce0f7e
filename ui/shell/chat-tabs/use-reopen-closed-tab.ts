/*
 * Exposes the most recently closed tab and a function that takes it off the list and selects its
 * chat.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { useCallback } from "react";
import { popRecentlyClosedTabAtom, recentlyClosedTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";

export function useReopenClosedTab() {
  // The first entry is the latest one; an empty list gives null.
  const [lastClosedTab = null] = useAtomValue(recentlyClosedTabsAtom);
  const popRecentlyClosedTab = useSetAtom(popRecentlyClosedTabAtom);
  const { selectChat } = useSelectChat();

  /** Brings back the tab that was closed last, in front of the others. */
  const reopenClosedTab = useCallback(() => {
    // Popping also removes the entry, so repeated calls work back through older tabs.
    const tab = popRecentlyClosedTab();
    if (tab) selectChat({ chatId: tab.chatId, appId: tab.appId });
  }, [popRecentlyClosedTab, selectChat]);

  return { reopenClosedTab, hasClosedTabs: lastClosedTab !== null, lastClosedTab };
}
