/*
 * Drives the chat list panel in a browser page against a test host whose answers a test can
 * replace. Before each test the host is reset and given the same four chats, and openPanel renders
 * the panel with a store that the test can read. Several tests hold an answer back with a promise,
 * act in the meantime, and then check that the late answer does not pull the user away. Such a
 * test first waits for a sign that the answer has been handled, since an address that must not
 * change would pass too early.
 */
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { chatContracts, type ChatListItem } from "#bridge/contracts/chat.ts";
import { openChatTabAtom, openChatTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import "#ui/styles/base.css";
import { TestLibrary } from "../test-support/test-library.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ChatListPanel } from "./chat-list-panel.tsx";

const host = new TestLibrary();
const onViewAllApps = vi.fn();
const dayMs = 86_400_000;

beforeEach(async () => {
  vi.spyOn(console, "error").mockReturnValue();
  // The test window has no page at "/app-details".
  vi.spyOn(console, "warn").mockReturnValue();
  await page.viewport(900, 600);
  host.reset();
  host.addApp({ id: 1, name: "Slipway Sauna" });
  // Chats 11 to 13 end up in app 1 and fall under three different headings by their dates. Chat 21
  // belongs to app 2 and must never show up in this list. The order of adding counts too: the
  // search test takes Bookings as the second entry of host.chats.
  host.addChat({ id: 11, title: "Tides" });
  host.addChat({ id: 12, title: "Bookings", createdAt: new Date(Date.now() - dayMs) });
  host.addChat({ id: 13, title: "", createdAt: new Date(Date.now() - 30 * dayMs) });
  host.addChat({ id: 21, appId: 2, title: "Of another app" });
});

async function openPanel({ selectedChatId = 11 }: { selectedChatId?: number } = {}) {
  const store = createStore();
  store.set(selectedAppIdAtom, 1);
  // Opened from last to first, which leaves the tabs as 11, 12, 13.
  for (const chatId of [13, 12, 11]) store.set(openChatTabAtom, chatId);
  // Set after the tabs, so the parameter has the last word on which chat is selected.
  store.set(selectedChatIdAtom, selectedChatId);
  const window = await renderWithToasts(
    () => (
      <aside className="h-full w-sidebar">
        <ChatListPanel showViewAllAppsButton onViewAllApps={onViewAllApps} />
      </aside>
    ),
    { store, path: "/chat" },
  );
  const { screen } = window;
  // The name must begin with the title and end with the age, which tells the row from its "Actions
  // for" button. The title goes into the pattern as it stands.
  const row = (title: string) =>
    screen.getByRole("button", { name: new RegExp(`^${title} .*ago$`) });
  // Waits for the first load, so that a test can read the lines at once.
  await expect.element(row("Tides")).toBeVisible();
  // The selector for lines takes truncated elements without children and skips the h2 with the app
  // name. What remains are the headings and titles in page order.
  return {
    ...window,
    row,
    /** All that the list shows, without the ages. */
    lines: () =>
      [...document.querySelectorAll("aside .truncate:not(:has(*), h2)")]
        .map(({ textContent }) => textContent)
        .filter((text) => !text.endsWith("ago")),
    async choose(title: string, action: string) {
      await row(title).hover();
      await screen.getByRole("button", { name: `Actions for ${title}` }).click();
      await screen.getByRole("menuitem", { name: action }).click();
    },
  };
}

test("a chat opens from the list, and one new one from a double click on its button", async () => {
  const { screen, row, lines, address, store } = await openPanel();
  // The last line is chat 13, whose empty title is shown as "New chat".
  expect(lines()).toEqual(["Today", "Tides", "Yesterday", "Bookings", "Older", "New chat"]);
  await row("Bookings").click();
  // Opening Bookings moves its tab to the front, from 11, 12, 13 to 12, 11, 13.
  expect([address(), store.get(openChatTabsAtom)]).toEqual(["/chat?id=12&appId=1", [12, 11, 13]]);
  // Without exact, the name would also match the row of the untitled chat, which begins with the
  // same words.
  await screen.getByRole("button", { name: "New chat", exact: true }).dblClick();
  // Tides in third place proves that the double click made one chat: a second one would stand
  // there instead.
  await vi.waitFor(() => expect(lines().slice(0, 3)).toEqual(["Today", "New chat", "Tides"]));
  expect(address()).toBe(`/chat?id=${host.chats.at(-1)!.id}&appId=1`);

  await row("Bookings").click({ button: "right" });
  await expect.element(screen.getByRole("menuitem", { name: "Rename chat" })).toBeVisible();
});

test("a new chat that is long in coming takes nobody from the chat to which he has gone", async () => {
  const { screen, row, address, store } = await openPanel();
  const created = Promise.withResolvers<void>();
  // The host creates the chat only once the promise resolves, which leaves time to open Bookings
  // first.
  host.answer(chatContracts.createChat, async () => {
    await created.promise;
    return host.addChat({ id: 31, title: "" }).id;
  });
  await screen.getByRole("button", { name: "New chat", exact: true }).click();
  await row("Bookings").click();
  created.resolve();
  // The tab of chat 31 shows that the late answer has been handled. Only then does the unchanged
  // address mean anything.
  await expect.poll(() => store.get(openChatTabsAtom)).toContain(31);
  expect(address()).toBe("/chat?id=12&appId=1");
});

test("what is typed before a new chat appears begins its draft", async () => {
  const { screen, store } = await openPanel();
  const created = Promise.withResolvers<void>();
  host.answer(chatContracts.createChat, async () => {
    await created.promise;
    return host.addChat({ id: 31, title: "" }).id;
  });
  await screen.getByRole("button", { name: "New chat", exact: true }).dblClick();
  // Typed while the host still holds the answer back, so there is no chat yet to which the text
  // could belong.
  await userEvent.keyboard("A tide ");
  created.resolve();
  // Divides the typing: the first part comes before the chat is selected, the second after it.
  await expect.poll(() => store.get(selectedChatIdAtom)).toBe(31);
  await userEvent.keyboard("table");
  // The composer takes the focus when it appears.
  (document.activeElement as HTMLElement).blur();
  // Both parts must arrive in order and without a gap, "A tide " followed by "table".
  await expect.poll(() => store.get(chatDraftInputsAtom).get(31)).toBe("A tide table");
});

test("a new chat that fails takes nobody from the field to which he has gone on", async () => {
  const { screen } = await openPanel();
  // Two promises, because two moments count: tried says that the request has reached the host,
  // failed decides when it is refused.
  const tried = Promise.withResolvers<void>();
  const failed = Promise.withResolvers<void>();
  host.answer(chatContracts.createChat, async () => {
    tried.resolve();
    await failed.promise;
    throw new Error("No luck");
  });
  await screen.getByRole("button", { name: "New chat", exact: true }).click();
  await tried.promise;
  // The field stands outside the rendered panel, so the test has to remove it itself at the end.
  const field = document.body.appendChild(document.createElement("input"));
  field.focus();
  failed.resolve();
  // The toast shows that the failure has been handled; a focus checked earlier would prove
  // nothing.
  await expect.element(page.getByText(/No luck/)).toBeVisible();
  expect(document.activeElement).toBe(field);
  field.remove();
});

test("the star of a chat keeps the focus when the chat moves to the favourites", async () => {
  const { screen, lines } = await openPanel();
  const focused = () => document.activeElement?.getAttribute("aria-label");
  // Walks to the star by keyboard, as the focus is what is being tested. The limit of 15 ends the
  // walk if the star is never reached, and the expectations after it then fail.
  for (let tabs = 0; tabs < 15 && focused() !== "Add Bookings to favorites"; tabs++)
    await userEvent.keyboard("{Tab}");
  await userEvent.keyboard("{Enter}");
  await vi.waitFor(() => expect(lines().slice(0, 2)).toEqual(["Favorites", "Bookings"]));
  // The label changes with the state, so the star is looked up under its new name.
  const star = screen.getByRole("button", { name: "Remove Bookings from favorites" });
  await expect.element(star).toHaveFocus();
  await expect.element(screen.getByRole("status")).toHaveTextContent("Bookings added to favorites");

  // The second press tries to take the favourite away and is refused. The chat must stay under
  // Favorites and the star must keep both its label and the focus.
  host.answer(chatContracts.setChatFavorite, () => Promise.reject(new Error("No space left")));
  await userEvent.keyboard("{Enter}");
  await expect.element(screen.getByText("Failed to update favorites: No space left")).toBeVisible();
  expect(lines()[0]).toBe("Favorites");
  await expect.element(star).toHaveFocus();
});

test("a chat gets another title", async () => {
  const { screen, choose, row } = await openPanel();
  await choose("Bookings", "Rename chat");
  const field = screen.getByRole("textbox", { name: "Title" });
  await expect.element(field).toHaveValue("Bookings");
  // A title of nothing but spaces must not be saved.
  await field.fill("  ");
  await expect.element(screen.getByRole("button", { name: "Save" })).toBeDisabled();
  await field.fill(" Benches ");
  await userEvent.keyboard("{Enter}");
  await expect.element(row("Benches")).toBeVisible();
  await expect.element(field).not.toBeInTheDocument();
});

// Chat 12 is deleted in both cases. With 11 open the page stays where it is; with 12 open it has
// to leave for the app. The tab of 12 goes either way.
test.for([
  { selectedChatId: 11, title: "Bookings", leads: "stays", to: "/chat" },
  { selectedChatId: 12, title: "Bookings", leads: "goes to the app", to: "/app-details?appId=1" },
])("the page $leads when chat $selectedChatId is open and 12 deleted", async (state) => {
  const { screen, choose, lines, address, store } = await openPanel(state);
  // The host tells all windows before it answers.
  host.answer(chatContracts.deleteChat, (chatId) => {
    // By the time the answer arrives the store no longer tells that the deleted chat was the open
    // one, so the panel cannot learn it from there afterwards.
    if (store.get(selectedChatIdAtom) === chatId) store.set(selectedChatIdAtom, null);
    host.chats = host.chats.filter(({ id }) => id !== chatId);
  });
  await choose(state.title, "Delete chat");
  await screen.getByRole("alertdialog").getByRole("button", { name: "Delete chat" }).click();
  await vi.waitFor(() => expect(lines()).not.toContain("Bookings"));
  expect([address(), store.get(openChatTabsAtom)]).toEqual([state.to, [11, 13]]);
});

test("all chats go at once, and only those of the app", async () => {
  const { screen, address, store } = await openPanel();
  await screen.getByRole("button", { name: "Chat list actions" }).click();
  await screen.getByRole("menuitem", { name: "Delete all chats" }).click();
  // The total of 3 leaves out chat 21 of the other app.
  await expect.element(screen.getByText(/Slipway Sauna \(3 in total\)/)).toBeVisible();
  // Holds back the reloaded list, so the empty list seen next cannot come from the host.
  const answer = Promise.withResolvers<ChatListItem[]>();
  host.answer(chatContracts.getChats, () => answer.promise);
  await screen.getByRole("button", { name: "Delete all chats" }).click();
  // Nothing opens a deleted chat while the new list is on its way.
  await expect.element(screen.getByText("No chats yet")).toBeVisible();
  expect(address()).toBe("/chat?appId=1");
  expect([store.get(selectedChatIdAtom), store.get(openChatTabsAtom)]).toEqual([null, []]);
  expect(host.chats.map(({ id }) => id)).toEqual([21]);
  // Lets the waiting request end before the test does.
  answer.resolve([]);
});

test("deleting all chats takes nobody from the page to which he has gone", async () => {
  const { screen, address, router, store } = await openPanel();
  const deleted = Promise.withResolvers<{ deletedCount: number }>();
  host.answer(chatContracts.clearAppChats, () => deleted.promise);
  await screen.getByRole("button", { name: "Chat list actions" }).click();
  await screen.getByRole("menuitem", { name: "Delete all chats" }).click();
  await screen.getByRole("button", { name: "Delete all chats" }).click();
  // The user leaves while the deletion is still running.
  await router.navigate({ to: "/settings" });
  deleted.resolve({ deletedCount: 3 });
  // The emptied tabs show that the answer has been handled before the address is checked.
  await expect.poll(() => store.get(openChatTabsAtom)).toEqual([]);
  expect(address()).toBe("/settings");
});

test("a search finds chats by what was said, and keeps its text", async () => {
  // The title "Bookings" does not contain the search word, so the hit can only come from the
  // message.
  host.answer(chatContracts.searchChats, ({ query }) =>
    query === "harbour"
      ? [{ ...host.chats[1]!, matchedMessageContent: "Ask the Harbour master first" }]
      : [],
  );
  const { screen, address } = await openPanel();
  await userEvent.keyboard("{Control>}k{/Control}");
  const field = screen.getByRole("combobox");
  // Before anything is typed, the three chats of the app are offered and chat 21 is not.
  expect(screen.getByRole("option").elements()).toHaveLength(3);
  await field.fill("harbour");
  await expect.element(screen.getByRole("option", { name: /Bookings/ })).toBeVisible();
  // The marked part keeps the capital of the message although the query is in lower case.
  expect(document.querySelector("u")?.textContent).toBe("Harbour");
  // The same keys that opened the search close it again. The button then brings it back with the
  // text still in it.
  await userEvent.keyboard("{Control>}k{/Control}");
  await expect.element(field).not.toBeInTheDocument();
  await screen.getByRole("button", { name: "Search chats" }).click();
  await expect.element(field).toHaveValue("harbour");
  await userEvent.keyboard("{Enter}");
  expect(address()).toBe("/chat?id=12&appId=1");
  await expect.element(field).not.toBeInTheDocument();
});

test("chats that could not be loaded do not count as none", async () => {
  host.answer(chatContracts.getChats, () => Promise.reject(new Error("The disk is broken")));
  // openPanel cannot be used here, as it waits for a row that never appears when loading fails.
  const store = createStore();
  store.set(selectedAppIdAtom, 1);
  const panel = () => <ChatListPanel showViewAllAppsButton onViewAllApps={onViewAllApps} />;
  const { screen } = await renderWithToasts(panel, { store, path: "/chat" });
  await expect.element(screen.getByText("Error loading chats")).toBeVisible();
  expect(screen.getByText("No chats yet").elements()).toEqual([]);
});
