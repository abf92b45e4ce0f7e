/*
 * Renders the projects sidebar in a real browser page against a fake host and checks what the user
 * reads, where clicks lead and what the host is asked for. Tests fill the host first, through
 * `addProjects` or `host.answer`, and then call `openSidebar`, which hands back the screen, the
 * jotai store and readers for the selection and the visible text. The host is one object shared by
 * the whole suite, so it is reset before each test. Tests that leave out `addProjects` see the
 * sidebar of a user who has nothing yet.
 */
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { homeActionTypeAtom } from "#ui/base/state/composer.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import "#ui/styles/base.css";
import { TestLibrary } from "../test-support/test-library.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ProjectsSidebar } from "./projects-sidebar.tsx";

const host = new TestLibrary();
/**
 * Shared by the suite and not cleared in `beforeEach`. The check for exactly one call holds
 * because a single test clicks the import button.
 */
const onImportClick = vi.fn();

beforeEach(async () => {
  vi.spyOn(console, "error").mockReturnValue();
  // The test window has no page at "/app-details".
  vi.spyOn(console, "warn").mockReturnValue();
  await page.viewport(900, 700);
  // Storage outlives a test within the same browser page, so it is emptied together with the host
  // before anything is rendered.
  localStorage.clear();
  host.reset();
});

/**
 * The ids come back in the expected addresses and selections. Tides is both a favourite and a
 * member of Work, so it is listed under Favorites and still counted in "Work 2". Chat 51 belongs
 * to the default chat project and therefore shows as a loose chat, while chat 11 belongs to Tides
 * and must not appear in the sidebar.
 */
function addProjects(): void {
  const tides = host.addApp({ id: 1, name: "Tides", isFavorite: true });
  const bus = host.addApp({ id: 2, name: "Night Bus" });
  host.addApp({ id: 3, name: "Seeds" });
  host.addApp({ id: 4, name: "Ferry research", type: "chat" });
  host.addApp({ id: 5, name: "Loose talk", type: "chat", isDefaultChatProject: true });
  host.addCollection("Work", tides, bus);
  host.addCollection("Empty one");
  host.addChat({ id: 51, appId: 5, title: "Naming the sauna" });
  host.addChat({ id: 11, appId: 1, title: "In an app" });
}

/**
 * Each call makes a new store, so a second call behaves like another window: state that is seen
 * again there must have come from outside the store. The list is rendered only once the apps have
 * loaded, so waiting for it spares the tests a check of the loading note.
 */
async function openSidebar() {
  const store = createStore();
  const window = await renderWithToasts(
    () => (
      <aside className="h-full w-sidebar">
        <ProjectsSidebar show onImportClick={onImportClick} />
      </aside>
    ),
    { store },
  );
  await expect.element(window.screen.getByTestId("app-list")).toBeVisible();
  return {
    ...window,
    store,
    selection: () => [store.get(selectedAppIdAtom), store.get(selectedChatIdAtom)],
    /** What stands in the list, top down, without sections that are shut. */
    text: () =>
      (window.screen.getByTestId("app-list").element() as HTMLElement).innerText.replace(
        /\s+/g,
        " ",
      ),
  };
}

test("projects open from their places", async () => {
  addProjects();
  const { screen, address, selection, text } = await openSidebar();
  // The chats load apart from the apps, so the list can be visible before they are in it.
  await vi.waitFor(() => expect(text()).toContain("Naming the sauna"));
  // The age of a chat, such as "moments ago", depends on the clock and is cut out before
  // comparing. Night Bus is missing from the text because Work is still shut and shows only its
  // count.
  expect(text().replaceAll(/ (moments|\d+ minutes?) ago/g, "")).toBe(
    "Coding Projects Favorites Tides Collections Empty one 0 Work 2 Other Seeds " +
      "Chat Projects Ferry research Chats Naming the sauna",
  );
  // Opens the collection, without which the row of Night Bus could not be clicked.
  await screen.getByRole("button", { name: "Work 2" }).click();
  await screen.getByTestId("app-list-item-Night Bus").click();
  // Opening a project also resets the selected chat, hence the null; only the click on a chat
  // further down sets both ids.
  expect([address(), selection()]).toEqual(["/app-details?appId=2", [2, null]]);
  await screen.getByRole("button", { name: "Ferry research" }).click();
  expect([address(), selection()]).toEqual(["/chat?appId=4", [4, null]]);
  await screen.getByRole("button", { name: /^Naming/ }).click();
  expect([address(), selection()]).toEqual(["/chat?id=51&appId=5", [5, 51]]);
});

test("a machine without projects says so, and leads to the first one", async () => {
  const { screen, text } = await openSidebar();
  expect(text()).toBe(
    "Coding Projects No coding projects yet Chat Projects No chat projects yet Chats No conversations yet",
  );
  await screen.getByRole("button", { name: "Import Coding Project" }).click();
  expect(onImportClick).toHaveBeenCalledOnce();
  await screen.getByRole("button", { name: "New Chat Project" }).click();
  await expect.element(screen.getByRole("dialog")).toBeVisible();
});

test("a new coding project is an app, also after a research", async () => {
  const { screen, store } = await openSidebar();
  // Leaves the atom as a research would, so that the button has something to change back.
  store.set(homeActionTypeAtom, "research");
  await screen.getByRole("button", { name: "New Coding Project" }).click();
  expect(store.get(homeActionTypeAtom)).toBe("chat");
});

test("a section stays shut in the next window", async () => {
  addProjects();
  const first = await openSidebar();
  await first.screen.getByRole("button", { name: "Coding Projects", exact: true }).click();
  // Takes the first sidebar away, so that the queries below can find only the heading of the
  // second one.
  await first.screen.unmount();
  const { screen } = await openSidebar();
  const heading = screen.getByRole("button", { name: "Coding Projects", exact: true });
  await expect.element(heading).toHaveAttribute("aria-expanded", "false");
});

test("a search takes the place of all sections until it is cleared", async () => {
  addProjects();
  const { screen } = await openSidebar();
  const field = screen.getByRole("textbox", { name: "Search projects and chats" });
  // Blanks alone do not count as a search, so the sections stay.
  await field.fill("  ");
  await expect.element(screen.getByTestId("app-list")).toBeVisible();
  // "Naming the sauna" holds "in" within its first word. "In an app" would match too, but it is a
  // chat of Tides, and only names of projects and titles of loose chats are searched.
  await field.fill("in");
  await expect.element(screen.getByRole("button", { name: /^Naming/ })).toBeVisible();
  expect(screen.getByText("In an app").query()).toBeNull();
  await field.fill("zebra");
  await expect.element(screen.getByText("No results")).toBeVisible();
  await screen.getByRole("button", { name: "Clear search" }).click();
  await expect.element(screen.getByTestId("app-list")).toBeVisible();
});

test("the search of everything finds an app by what was said in it", async () => {
  addProjects();
  // `host.apps[2]` is Seeds, the third app added. The word typed below stands only in the message,
  // so the name alone could not lead to it.
  host.answer(appContracts.searchApps, () => [
    {
      ...host.apps[2]!,
      matchedChatTitle: "Growing",
      matchedChatMessage: "Do beans like shade?",
    },
  ]);
  const { screen, address } = await openSidebar();
  await userEvent.keyboard("{Meta>}k{/Meta}");
  // Nothing is typed yet, so all coding projects are offered: Tides, Night Bus and Seeds. The two
  // chat projects are not among them.
  expect(screen.getByRole("option").elements()).toHaveLength(3);
  await screen.getByRole("combobox").fill("beans");
  await screen.getByRole("option", { name: /Seeds/ }).click();
  expect(address()).toBe("/app-details?appId=3");
});

test("chats without a project are started and deleted here", async () => {
  addProjects();
  // The chat is added when the host is asked, not before, so its row proves that the button made
  // the call. Its title is null, and the list shows it as "New chat".
  host.answer(chatContracts.createChatInDefaultProject, () => ({
    appId: 5,
    chatId: host.addChat({ appId: 5, title: null }).id,
  }));
  const { screen, address, text } = await openSidebar();
  await screen.getByRole("button", { name: "New chat" }).click();
  await vi.waitFor(() => expect(text()).toContain("New chat"));
  await screen.getByRole("button", { name: "Chat actions" }).click();
  await screen.getByRole("menuitem", { name: "Clear history" }).click();
  // The two are chat 51 and the one just started.
  await expect.element(screen.getByText(/Loose talk \(2 in total\)/)).toBeVisible();
  await screen.getByRole("button", { name: "Delete all chats" }).click();
  await expect.element(screen.getByText("Chat history cleared")).toBeVisible();
  expect(text()).toContain("No conversations yet");
  expect(address()).toBe("/chat?appId=5");
  // Clearing the history reaches only the default chat project; the chat inside Tides stays.
  expect(host.chats.map(({ id }) => id)).toEqual([11]);
});

test("a chat without a project is renamed and deleted by a right click", async () => {
  addProjects();
  const { screen, text, address } = await openSidebar();
  // Opens the chat first, so that deleting it later also has to move the address from the chat to
  // its project.
  await screen.getByRole("button", { name: /^Naming/ }).click();
  // Takes the chat by its visible title, so after the renaming it has to be called with the new
  // one.
  const chooseFor = async (chat: RegExp, action: string) => {
    await screen.getByRole("button", { name: chat }).click({ button: "right" });
    await screen.getByRole("menuitem", { name: action }).click();
  };
  await chooseFor(/^Naming/, "Rename chat");
  await screen.getByRole("textbox", { name: "Title" }).fill("A sauna");
  await screen.getByRole("button", { name: "Save" }).click();
  await vi.waitFor(() => expect(text()).toContain("A sauna"));
  await chooseFor(/^A sauna/, "Delete chat");
  // This is the button of the confirmation; the entry of the same name in the menu has the role of
  // a menu item.
  await screen.getByRole("button", { name: "Delete chat" }).click();
  await vi.waitFor(() => expect(text()).toContain("No conversations yet"));
  await expect.poll(address).toBe("/chat?appId=5");
});

test("an app opens in a window of its own where the user allows several", async () => {
  addProjects();
  // Has to be set before the sidebar is rendered, as the menu entry depends on it.
  host.settings = { ...host.settings, enableMultiWindow: true };
  const { screen } = await openSidebar();
  await screen.getByTestId("app-list-item-Seeds").click({ button: "right" });
  await screen.getByRole("menuitem", { name: "Open in new window" }).click();
  const { openEntityInNewWindow } = windowInfrastructureContracts;
  expect(host.take(openEntityInNewWindow)).toEqual([{ kind: "app", id: 3 }]);
});
