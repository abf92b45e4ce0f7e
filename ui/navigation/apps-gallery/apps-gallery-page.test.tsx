/*
 * Drives the whole gallery page in a browser against a fake host, from selecting and searching to
 * deleting and grouping into collections. Each test starts from the same five projects, opens the
 * page through `openGallery` and works with the helpers it returns. Steps within a test build on
 * each other, so their order matters.
 */
import "#ui/styles/base.css";
import { beforeEach, expect, test } from "vitest";
import type { Locator } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { TestProjects } from "../dialogs/test-support/test-projects.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { AppsGalleryPage } from "./apps-gallery-page.tsx";

/**
 * Shared by the tests of this file, so it must be reset before each one; otherwise apps,
 * collections and recorded calls would carry over.
 */
const host = new TestProjects();

beforeEach(() => {
  host.reset();
  // The default chat project is not expected in the gallery: the first test lists four names,
  // without "Home".
  host.addApp({ name: "Home", type: "chat", isDefaultChatProject: true });
  host.addApp({ id: 1, name: "Night Bus" });
  host.addApp({ id: 2, name: "Bus stops" });
  host.addApp({ id: 3, name: "Seed Ledger" });
  host.addApp({ id: 4, name: "Ferries", type: "chat", path: "" });
});

/**
 * The locators search the page anew at each use, so `names` and `selectedNames` give the state at
 * the time of the call. They look for check boxes and thus find cards in selection mode alone.
 */
async function openGallery() {
  const window = await renderWithToasts(AppsGalleryPage);
  const { screen } = window;
  // Takes the text of each card's last child as its name and sorts the names, so that the tests
  // don't depend on the order of the cards.
  const namesOf = (cards: Locator) =>
    cards
      .elements()
      .map((card) => card.lastElementChild?.textContent ?? "")
      .toSorted();
  const grid = screen.getByTestId("apps-grid");
  const names = () => namesOf(grid.getByRole("checkbox"));
  const selectedNames = () => namesOf(grid.getByRole("checkbox", { checked: true }));
  const search = screen.getByRole("searchbox");
  const click = (name: string | RegExp) => screen.getByRole("button", { name }).click();
  return { ...window, names, selectedNames, search, click };
}

test("selecting what a search shows leaves the rest alone, and ends with the tab", async () => {
  const { screen, names, selectedNames, search, click } = await openGallery();
  await click("Select");
  expect(names()).toEqual(["Bus stops", "Ferries", "Night Bus", "Seed Ledger"]);
  // The spaces and the small letter are deliberate input: " bus " must still find "Night Bus" and
  // "Bus stops".
  await search.fill(" bus ");
  await click("Select all visible");
  await search.fill("");
  // Waits until the cleared search shows all four cards again, since the next line reads the
  // selection once, without retrying.
  await expect.poll(names).toHaveLength(4);
  expect(selectedNames()).toEqual(["Bus stops", "Night Bus"]);
  await screen.getByRole("checkbox", { name: "Night Bus" }).click();
  // "Night Bus" was just deselected, which leaves "Bus stops"; clearing the one match of "stops"
  // therefore brings the count to 0.
  await search.fill("stops");
  await click("Clear visible");
  await expect.element(screen.getByTestId("apps-gallery-selection-count")).toHaveTextContent("0");
  await search.fill("tram");
  await expect.element(screen.getByText("No apps match your search.")).toBeVisible();
  await expect.element(screen.getByText("Select all visible")).toBeDisabled();

  // Going to the other tab and back must drop the selection, shown by the "Select" button being
  // there again, and empty the search.
  await screen.getByRole("tab", { name: "Collections" }).click();
  await screen.getByRole("tab", { name: "Projects" }).click();
  await expect.element(screen.getByRole("button", { name: "Select" })).toBeVisible();
  await expect.element(search).toHaveValue("");
});

test("what could not be deleted stays selected and is named", async () => {
  // Plays a partial failure: app 2 stays in the list and is reported with `success: false`. The
  // error text comes with the successful results too, so the page has to go by `success` to name
  // one failure.
  host.answer(appContracts.deleteApps, ({ appIds }) => {
    host.apps = host.apps.filter(({ id }) => id === 2 || !appIds.includes(id));
    const error = "The disk is full";
    return { results: appIds.map((appId) => ({ appId, success: appId !== 2, error })) };
  });
  const { screen, store, names, selectedNames, click } = await openGallery();
  // App 1 is among the deleted ones, so the atom must be null in the end.
  store.set(selectedAppIdAtom, 1);
  await click("Select");
  await click("Select all visible");
  await click("Delete (4)");
  const dialog = screen.getByRole("alertdialog", { name: "Delete 4 apps?" });
  await expect.element(dialog.getByText(/Folders that you chose/)).toBeVisible();
  // Ticking this box is what makes the request carry `keepProjectFiles: true`.
  await dialog.getByRole("checkbox").click();
  await expect.element(dialog.getByText(/directories intact on disk/)).toBeVisible();
  await click("Delete 4 apps");

  const message = screen.getByText(/^Failed to delete 1 app: Bus stops\s+The disk is full$/);
  await expect.element(message).toBeVisible();
  await expect.poll(names).toEqual(["Bus stops"]);
  expect(selectedNames()).toEqual(["Bus stops"]);
  expect(store.get(selectedAppIdAtom)).toBeNull();
  expect(host.take(appContracts.deleteApps)).toEqual([
    { appIds: expect.arrayContaining([1, 2, 3, 4]), keepProjectFiles: true },
  ]);
});

test("selected apps move into a collection, old or new, and are found there", async () => {
  // Gardens starts with one app. The later check for 0 apps shows that adding an app to another
  // collection takes it out of the old one.
  host.addCollection("Gardens", host.apps[3]!);
  const { screen, address, click } = await openGallery();
  await click("Select");
  await screen.getByRole("checkbox", { name: "Night Bus" }).click();
  await click("Add to collection (1)");
  await click("Create new collection");
  // This name exists already, so the dialog must refuse it and stay open for the next one.
  await screen.getByLabelText("New collection name").fill("Gardens");
  await click("Create & add");
  await expect.element(screen.getByText(/already exists/)).toBeVisible();
  await screen.getByLabelText("New collection name").fill("Transport");
  await click("Create & add");
  await expect.element(screen.getByText('Added 1 app to "Transport"')).toBeVisible();

  await click("Select");
  await screen.getByRole("checkbox", { name: "Seed Ledger" }).click();
  await click("Add to collection (1)");
  // A pattern, because the button's name goes on after the collection's name.
  await click(/^Transport/);
  await click("Add 1 app");

  await screen.getByRole("tab", { name: "Collections" }).click();
  await expect.element(screen.getByRole("button", { name: /^Gardens\s*0 apps/ })).toBeVisible();
  await click("Collection Transport actions");
  await screen.getByRole("menuitem", { name: "Rename" }).click();
  await screen.getByRole("textbox", { name: "Name" }).fill("Traffic");
  await click("Save");
  await click(/^Traffic/);
  const cards = screen.getByTestId("collection-apps-grid").getByRole("button");
  // The two are "Night Bus", added while creating the collection, and "Seed Ledger", added
  // afterwards; both must survive the rename.
  await expect.poll(() => cards.elements().length).toBe(2);
  await cards.filter({ hasText: "Night Bus" }).click();
  await expect.poll(address).toBe("/app-details?appId=1");
});
