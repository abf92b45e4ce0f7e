/*
 * Mounts the tab strip in a test window against a fake host that knows five chats. The host is
 * shared by the tests that import it, while each call of openWindow makes a new store and seeds it
 * with a tab session before rendering. The call returns once tabs and settings are there, with
 * readers that look at the page, the store and the router at the time they are called.
 */
import { useSearch } from "@tanstack/react-router";
import { createStore, useAtomValue } from "jotai";
import { vi, expect } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts, type ChatListItem } from "#bridge/contracts/chat.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import "#ui/styles/base.css";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatTabSessionAtom } from "#ui/base/state/chat-tabs.ts";
import { terminalOpenByChatAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import type { ChatTabServices } from "../services.ts";
import { ChatTabStrip } from "../strip.tsx";

/** The titles of the chats 1 to 5. */
const titles = ["Tides", "Bookings", "Night bus", "Photos", "First version"];
/**
 * Ids are one more than the index, so "Photos" at index 3 is chat 4. Only "Bookings", chat 2,
 * belongs to app 2, which gives the strip more than one app to deal with.
 */
const chats: ChatListItem[] = titles.map((title, index) => ({
  id: index + 1,
  appId: title === "Bookings" ? 2 : 1,
  title,
  createdAt: new Date(),
  chatMode: null,
  isFavorite: false,
  totalTokens: 0,
}));

/**
 * Requests and answers stay on this object from one test to the next, so a test file has to empty
 * the requests itself.
 */
export const host = new TestHost();
host.answer(chatContracts.getChats, () => chats);
host.answer(settingsContracts.getUserSettings, () => ({
  ...defaultUserSettings(""),
  enableMultiWindow: true,
}));
host.answer(miscContracts.getEnvVars, () => ({}));
host.answer(appContracts.listApps, () => ({ apps: [] }));

interface Start {
  openChatIds?: number[];
  selectedChatId?: number | null;
  width?: number;
  services?: ChatTabServices;
}

/** A window with these tabs from its last run. */
export async function openWindow({
  openChatIds = [1, 2, 3],
  selectedChatId = 1,
  width = 800,
  services,
}: Start = {}) {
  const store = createStore();
  // Must happen before rendering, so that the strip finds these tabs on its first render.
  store.set(chatTabSessionAtom, { openChatIds, selectedChatId, closedChatIds: [], updatedAt: 1 });
  const { screen, router, queryClient } = await renderInWindow(
    function Bar() {
      return (
        <header className="flex h-bar" style={{ width }}>
          <ChatTabStrip services={services} />
        </header>
      );
    },
    {
      store,
      Page: MessageList,
    },
  );
  // Titles in page order, one for each element with aria-current; an element that holds none of
  // the known titles gives an empty string.
  const tabs = () =>
    [...document.querySelectorAll("[aria-current]")].map(
      (tab) => titles.find((title) => tab.textContent.includes(title)) ?? "",
    );
  // A window that shows no tab at all fails here, so openWindow does not suit a test for an empty
  // strip.
  await vi.waitFor(() => {
    expect(tabs().length).toBeGreaterThan(0);
    expect(queryClient.getQueryData(queryKeys.settings.user)).toBeDefined();
  });
  return {
    screen,
    store,
    router,
    tabs,
    /** The part of a tab that selects it. */
    tab: (title: string) => screen.getByRole("button", { name: new RegExp(`^${title}`) }),
    address: () => router.state.location.href,
    // Chat 4 gives titles[3], "Photos". With no selection the index is -1 and the result
    // undefined.
    selected: () => titles[(store.get(selectedChatIdAtom) ?? 0) - 1],
  };
}

/** Like the real list, each chat gets an element of its own, and none while its terminal is open. */
function MessageList() {
  const { id = 0 } = useSearch({ strict: false });
  if (useAtomValue(terminalOpenByChatAtom).get(id)) return null;
  // The content of 1000 pixels in a box of 100 leaves 900 to scroll, enough for tests of scroll
  // positions.
  return (
    <div key={id} data-testid="messages-list" style={{ height: 100, overflow: "auto" }}>
      <div style={{ height: 1000 }} />
    </div>
  );
}
