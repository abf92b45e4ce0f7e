/*
 * Drives the three collection dialogs in a rendered window against a test library that stands in
 * for the host. The tests act through labels and buttons, wait for the toast, and then read the
 * outcome from the library's own state instead of the screen. They share one library, which is
 * refilled before each test with Tides and Night Bus in "Work" and Seeds in "Garden".
 */
import { useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import "#ui/styles/base.css";
import { useApps } from "#ui/base/data/use-apps.ts";
import { TestLibrary } from "../test-support/test-library.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ChooseAppsDialog } from "./choose-apps-dialog.tsx";
import { CollectionFormDialog } from "./collection-form-dialog.tsx";
import { DeleteCollectionDialog } from "./delete-collection-dialog.tsx";
import { useAppCollections } from "./use-app-collections.ts";

const host = new TestLibrary();

beforeEach(() => {
  // Some tests provoke a refusal on purpose; this keeps console errors out of the output.
  vi.spyOn(console, "error").mockReturnValue();
  host.reset();
  const [tides, bus, seeds] = ["Tides", "Night Bus", "Seeds"].map((name) => host.addApp({ name }));
  host.addCollection("Work", tides!, bus!);
  host.addCollection("Garden", seeds!);
});

/**
 * Maps collection names to app names as the host holds them. The apps come in the order of
 * host.apps, not the order of joining, and an app without a collection appears nowhere.
 */
const members = () =>
  Object.fromEntries(
    host.collections.map(({ id, name }) => [
      name,
      host.apps.filter(({ collectionId }) => collectionId === id).map((app) => app.name),
    ]),
  );

/** A window in which one dialog is open, for the collection of that name or for a new one. */
async function openDialog(kind: "form" | "add" | "delete", name?: string) {
  const { screen } = await renderWithToasts(() => {
    const { apps: allApps } = useApps();
    const { collections } = useAppCollections();
    const [open, onOpenChange] = useState(true);
    // An unknown or absent name gives null, which the form takes as a request for a new
    // collection.
    const collection = collections.find((each) => each.name === name) ?? null;
    // Waits for the collections to load, since the form reads the name once on mount and would
    // otherwise start blank. Once the dialog has closed it stays rendered even if its collection
    // is gone, as after a deletion.
    if (name && open && !collection) return null;
    const shared = { open, onOpenChange, allApps, collections };
    if (kind === "form") return <CollectionFormDialog {...shared} collection={collection} />;
    if (kind === "delete") return <DeleteCollectionDialog {...shared} collection={collection} />;
    return collection && <ChooseAppsDialog {...shared} collection={collection} />;
  });
  // Returning earlier would let a test act before the lists have arrived.
  await expect.element(screen.getByRole("dialog")).toBeVisible();
  return screen;
}

test("a name that is taken keeps the new collection open for another one", async () => {
  const screen = await openDialog("form");
  await screen.getByRole("textbox", { name: "Name" }).fill("Work");
  await screen.getByRole("button", { name: "Create" }).click();
  const refusal = screen.getByText(/A collection with that name already exists/);
  await expect.element(refusal).toBeVisible();
  // One refusal must give one message; a second handler reporting the same failure would break
  // this.
  expect(refusal.elements()).toHaveLength(1);
  // The dialog is still open with the same field. The name goes out trimmed as "work", which this
  // host accepts beside "Work".
  await screen.getByRole("textbox", { name: "Name" }).fill(" work ");
  await screen.getByRole("button", { name: "Create" }).click();
  await expect.element(screen.getByText('Collection "work" created')).toBeVisible();
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  expect(members()).toMatchObject({ work: [] });
});

// Seeds belongs to "Garden" at first, so choosing it here must empty that collection: an app is in
// one collection at a time.
test("an edited collection gives one app back and takes another over", async () => {
  const screen = await openDialog("form", "Work");
  await screen.getByRole("button", { name: "Remove Tides" }).click();
  await screen.getByRole("button", { name: "Add apps" }).click();
  await screen.getByRole("button", { name: /^Seeds in "Garden"/ }).click();
  await expect.element(screen.getByText("(move)")).toBeVisible();
  await screen.getByTestId("collection-submit-button").click();
  await expect.element(screen.getByText('Collection "Work" updated')).toBeVisible();
  expect(members()).toEqual({ Work: ["Night Bus", "Seeds"], Garden: [] });
});

test("apps move into a collection from a list that can be searched", async () => {
  const screen = await openDialog("add", "Garden");
  await screen.getByRole("searchbox").fill("BUS");
  await screen.getByRole("checkbox", { name: "Night Bus" }).click();
  // Night Bus is already ticked. A search that hides it must not untick it, so the button still
  // counts 1 app.
  await screen.getByRole("searchbox").fill("zebra");
  await expect.element(screen.getByText("No apps match your search.")).toBeVisible();
  await screen.getByRole("button", { name: "Add 1 app", exact: true }).click();
  await expect.element(screen.getByText('Added 1 app to "Garden"')).toBeVisible();
  expect(members()).toEqual({ Work: ["Tides"], Garden: ["Night Bus", "Seeds"] });
});

test("a deleted collection leaves its apps alone", async () => {
  const screen = await openDialog("delete", "Work");
  await expect.element(screen.getByText(/^The 2 apps in this collection won't/)).toBeVisible();
  await screen.getByRole("button", { name: "Delete" }).click();
  await expect.element(screen.getByText('Collection "Work" deleted')).toBeVisible();
  // Tides and Night Bus drop out of the grouping because they have no collection now; the count of
  // 3 below shows that they still exist.
  expect(members()).toEqual({ Garden: ["Seeds"] });
  expect(host.apps).toHaveLength(3);
});
