/*
 * Drives the strip in a real browser through `openWindow`, whose helpers read the tab titles in
 * order, the selected title and the address. The numbers and titles belong together: 1 is Tides, 2
 * Bookings, 3 Night bus and 4 Photos, and Tides shares its app with Night bus. Without options a
 * window opens with the first three and Tides selected. Much of the strip's work ends in a later
 * microtask or frame, which is why many expectations poll.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { chatTabSessionAtom, groupTabsByAppAtom } from "#ui/base/state/chat-tabs.ts";
import {
  previewModeAtom,
  selectedCodeFileAtom,
  selectedComponentsAtom,
  terminalOpenByChatAtom,
} from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { host, openWindow } from "./test-support/test-strip.tsx";

beforeEach(async () => {
  await page.viewport(1000, 400);
  localStorage.clear();
  // The host is shared by all tests here, so requests of an earlier one would otherwise be read as
  // those of the next.
  host.requests.length = 0;
});

test("a window comes back with its tabs and its chat, and stores what changes", async () => {
  const { address, selected, tabs, tab, store, router } = await openWindow({ openChatIds: [3, 1] });
  expect([tabs(), selected()]).toEqual([["Night bus", "Tides"], "Tides"]);
  await vi.waitFor(() => expect(address()).toBe("/chat?id=1&appId=1"));
  const { length } = router.history;
  await tab("Night bus").click();
  await expect.element(tab("Night bus")).toHaveAttribute("aria-current", "page");
  // Choosing a tab adds exactly one history entry, so a single step back leads to the chat before.
  expect(router.history.length).toBe(length + 1);
  await router.navigate({ to: "/settings" });
  await expect.element(tab("Night bus")).toHaveAttribute("aria-current", "false");
  // The settings page marks no tab as current, yet chat 3 stays the selected one in the stored
  // session.
  expect(store.get(chatTabSessionAtom)).toMatchObject({ openChatIds: [3, 1], selectedChatId: 3 });
});

test("the host hears of the tabs whenever they change, and again after a failure", async () => {
  const { setChatTabOwnership } = windowInfrastructureContracts;
  const heard = () => host.take(setChatTabOwnership).at(-1);
  // The first publication fails, though the request itself still arrives and can be read.
  host.answer(setChatTabOwnership, () => Promise.reject(new Error("busy")));
  const { tab } = await openWindow({ openChatIds: [3, 1] });
  await expect.poll(heard).toMatchObject([{ chatId: 3 }, { chatId: 1 }]);
  host.answer(setChatTabOwnership, () => undefined);
  // This changes the selection but not the set of tabs. The session sends the same list again only
  // because the failure cleared its note of what was published.
  await tab("Night bus").click();
  await expect.poll(heard).toMatchObject([{ chatId: 3 }, { chatId: 1 }]);

  await tab("Tides").click();
  await userEvent.keyboard("{Control>}w{/Control}");
  await expect.poll(heard).toMatchObject([{ chatId: 3 }]);
});

test("the keyboard reaches every tab and its close button", async () => {
  const { selected, tabs, address } = await openWindow();
  // The stops are the Tides tab, its close button and the Bookings tab. One more Tab below reaches
  // the close button of Bookings.
  await userEvent.keyboard("{Tab}{Tab}{Tab}{Enter}");
  expect(selected()).toBe("Bookings");
  await userEvent.keyboard("{Tab}{Enter}");
  // Closing the middle tab selects the one after it, as `neighbourOf` does: place 1 gives index 2,
  // Night bus.
  expect([tabs(), selected()]).toEqual([["Tides", "Night bus"], "Night bus"]);
  // On a Russian keyboard, where the browser would close the whole window.
  const w = new KeyboardEvent("keydown", {
    key: "ц",
    code: "KeyW",
    ctrlKey: true,
    cancelable: true,
  });
  // False means that a handler prevented the default, which holds the browser's own shortcut back.
  // The shortcut therefore has to go by the key's position, not by its letter.
  expect(dispatchEvent(w)).toBe(false);
  // Night bus was the last tab, so the one before it takes over.
  await expect.poll(() => [tabs(), selected()]).toEqual([["Tides"], "Tides"]);
  await userEvent.keyboard("{Shift>}{F10}{/Shift}");
  expect(address()).toBe("/chat?id=1&appId=1");
});

test("a pressed tab leaves the focus to the composer, and can be dragged", async () => {
  const { tab, tabs, selected } = await openWindow();
  // Stands outside the strip and holds the focus, which a click on a button would normally take
  // away.
  const composer = document.body.appendChild(document.createElement("textarea"));
  onTestFinished(() => composer.remove());
  composer.focus();
  await tab("Bookings").click();
  expect(selected()).toBe("Bookings");
  await expect.poll(() => document.activeElement).toBe(composer);

  const [first, second, third] = tabs();
  await userEvent.dragAndDrop(tab(first!), tab(second!));
  // Dropped on its right neighbour, a tab takes that place: it is removed from index 0 and
  // inserted at index 1.
  await expect.poll(tabs).toEqual([second, first, third]);
  await expect.poll(() => document.activeElement).toBe(composer);
});

test("each chat looks as it was left", async () => {
  const { store, tab, tabs, address } = await openWindow();
  // A view is captured only while the address shows the same chat as the selection, so the test
  // waits for both to agree.
  await vi.waitFor(() => expect(address()).toBe("/chat?id=1&appId=1"));
  const list = () => document.querySelector('[data-testid="messages-list"]');
  const settle = () => new Promise((resolve) => setTimeout(resolve, 150));
  // Picked components are restored two frames after a selection. Without the pause that restore
  // could overwrite the ones set below.
  await settle();
  const component = { id: "a", name: "A", relativePath: "a.tsx", lineNumber: 1, columnNumber: 1 };
  const view = () => [
    list()?.scrollTop,
    store.get(previewModeAtom),
    store.get(selectedCodeFileAtom),
    store.get(selectedComponentsAtom),
  ];
  list()?.scrollTo({ top: 420 });
  store.set(previewModeAtom, "code");
  store.set(selectedCodeFileAtom, { path: "src/app.ts" });
  store.set(selectedComponentsAtom, [component]);
  // Read back from the page, so that the comparison uses the scroll position the browser really
  // took.
  const left = view();
  await tab("Bookings").click();
  await settle();
  // Bookings was never opened, so it gets the defaults and nothing of the view of Tides.
  expect(view()).toEqual([0, "preview", null, []]);
  await tab("Tides").click();
  await settle();
  expect(view()).toEqual(left);
  expect(tabs()).toHaveLength(3);

  const isTerminalOpen = () => store.get(terminalOpenByChatAtom).get(1);
  store.set(terminalOpenByChatAtom, new Map([[1, true]]));
  store.set(previewModeAtom, "problems");
  // With no message list on the page, the capture keeps the scroll position remembered before. The
  // terminal and the mode must still come back.
  await vi.waitFor(() => expect(list()).toBeNull());
  await tab("Bookings").click();
  await settle();
  await tab("Tides").click();
  await settle();
  expect([isTerminalOpen(), store.get(previewModeAtom)]).toEqual([true, "problems"]);
});

describe("a narrow window", () => {
  test("keeps the tabs without space in a menu, from which they come to the front", async () => {
    // At 500 pixels three tabs would fit, (500 + 4) / 164, but five are open. The menu button
    // takes 36, and (464 + 4) / 164 leaves two tabs and three entries.
    const { screen, selected, tabs } = await openWindow({
      openChatIds: [1, 2, 3, 4, 5],
      width: 500,
    });
    await expect.element(screen.getByRole("button", { name: "More tabs (3)" })).toBeVisible();
    expect(tabs()).toEqual(["Tides", "Bookings"]);
    await screen.getByRole("button", { name: "More tabs (3)" }).click();
    await screen.getByRole("button", { name: "Close Night bus" }).click();
    // The close button sits inside a menu entry, and its click must not select the chat as well.
    expect(selected()).toBe("Tides");
    await screen.getByRole("menuitem", { name: /Photos/ }).click();
    // Four chats are left, still more than three, so two tabs show: Photos at the front and Tides
    // after it.
    expect([tabs(), selected()]).toEqual([["Photos", "Tides"], "Photos"]);
  });

  test("shows the tab of whatever is selected", async () => {
    const { store, tabs } = await openWindow({ openChatIds: [1, 2, 3, 4], width: 500 });
    // Set in the store directly, as code outside the strip would. Chat 4 is past the two visible
    // tabs and has to be revealed.
    store.set(selectedChatIdAtom, 4);
    await vi.waitFor(() => expect(tabs()).toEqual(["Photos", "Tides"]));
  });
});

test("the only tab closes to an empty window", async () => {
  const { screen, selected, address } = await openWindow({ openChatIds: [1] });
  await screen.getByRole("button", { name: "Close Tides" }).click();
  // There is no neighbour to select, so the selection ends and the address goes back to the root.
  expect(selected()).toBeUndefined();
  await vi.waitFor(() => expect(address()).toBe("/"));
});

test("dragging changes the order, and ends the grouping by app", async () => {
  const { store, tab, tabs } = await openWindow({ openChatIds: [1, 2, 3] });
  store.set(groupTabsByAppAtom, true);
  // Grouping turns 1, 2, 3 into 1, 3, 2, since Night bus joins Tides where the first tab of their
  // app stands.
  await vi.waitFor(() => expect(tabs()).toEqual(["Tides", "Night bus", "Bookings"]));
  await tab("Bookings").dropTo(tab("Tides"));
  await vi.waitFor(() => expect(tabs()).toEqual(["Bookings", "Tides", "Night bus"]));
  // The dropped order would look the same grouped, as Tides and Night bus are still adjacent, so
  // the setting is checked itself.
  expect(store.get(groupTabsByAppAtom)).toBe(false);
});

test("a tab tells of a running answer, and of one that ended unseen", async () => {
  const running = new Set([2]);
  const listeners = new Set<() => void>();
  let finish: (turn: { chatId: number }) => void = () => {};
  const { screen, tab } = await openWindow({
    services: {
      chatStreams: {
        isActive: (chatId) => running.has(chatId),
        subscribeKey: (_chatId, listener) => {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
        subscribeStreamFinished: (listener) => {
          finish = listener;
          return () => {};
        },
      },
    },
  });
  await expect.element(screen.getByLabelText("Answer in progress")).toBeVisible();
  // Emptied before the listeners are called, because they make the tabs ask `isActive` again.
  running.clear();
  for (const listener of listeners) listener();
  // Tides is selected, so its end counts as seen. Only Bookings gets a mark, hence exactly one
  // below.
  finish({ chatId: 1 });
  finish({ chatId: 2 });
  await expect.element(screen.getByLabelText("Answer in progress")).not.toBeInTheDocument();
  expect(screen.getByLabelText("New activity").elements()).toHaveLength(1);
  await tab("Bookings").click();
  await expect.element(screen.getByLabelText("New activity")).not.toBeInTheDocument();
});

test("the menu of a tab closes others and brings them back", async () => {
  const { screen, tab, tabs } = await openWindow();
  await tab("Bookings").click({ button: "right" });
  await screen.getByRole("menuitem", { name: "Close tabs to the right" }).click();
  expect(tabs()).toEqual(["Tides", "Bookings"]);
  await tab("Bookings").click({ button: "right" });
  await screen.getByRole("menuitem", { name: "Close other tabs" }).click();
  expect(tabs()).toEqual(["Bookings"]);
  await tab("Bookings").click({ button: "right" });
  await screen.getByRole("menuitem", { name: /^Reopen Tides/ }).click();
  // Tides was closed last and returns to its old place before Bookings, not to the end.
  expect(tabs()).toEqual(["Tides", "Bookings"]);
});
