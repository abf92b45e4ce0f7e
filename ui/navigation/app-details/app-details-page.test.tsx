/*
 * Drives the details page of an app in a rendered window and checks both what the user sees and
 * which requests reached the host. Tests open the page through openDetails, act on it by button
 * and menu names, and then read the recorded requests with host.take. The host is one object
 * shared by the tests, so it is reset and filled again before each of them. Where a test needs a
 * cancelled picker or work that takes long, it sets the answer with host.answer before the click
 * that asks for it.
 */
import "#ui/styles/base.css";
import { beforeEach, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { TestProjects } from "../dialogs/test-support/test-projects.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { publishEditStateAtom, savedState } from "#ui/files/editor/edit-states.ts";
import { AppDetailsPage } from "./app-details-page.tsx";

const host = new TestProjects();

// The three apps stand for different cases: 1 has a folder below /projects, 2 occupies the folder
// name "trams", and 3 is a chat project with an empty path and a folder elsewhere. Tests change
// the host's apps, so without the reset a renamed or deleted app would leak into the next test.
beforeEach(() => {
  host.reset();
  host.addApp({ id: 1, name: "Night Bus", path: "night-bus", resolvedPath: "/projects/night-bus" });
  host.addApp({ id: 2, name: "Trams", path: "trams" });
  host.addApp({ id: 3, name: "Ferries", type: "chat", path: "", resolvedPath: "/docs/ferries" });
});

/**
 * Puts the app id into the address, since the page takes its app from there, and adds short forms
 * of the steps that the tests repeat. The helpers look elements up when they are called, so they
 * still work after a dialog or a new name has changed the page.
 */
async function openDetails(appId: number) {
  const window = await renderWithToasts(AppDetailsPage, { path: `/?appId=${appId}` });
  const { screen } = window;
  const click = (name: string | RegExp) => screen.getByRole("button", { name }).click();
  // The menu has to be opened first, as its items are looked up by their role once they are shown.
  const choose = async (name: string) => {
    await click("More options");
    await screen.getByRole("menuitem", { name }).click();
  };
  const title = () => screen.getByRole("heading", { level: 1 });
  return { ...window, click, choose, title };
}

test("an app takes its folder along to a new name, unless that folder is taken", async () => {
  const { screen, click, title } = await openDetails(1);
  const rename = async (name: string) => {
    await click("Rename app");
    await screen.getByPlaceholder("Enter new app name").fill(name);
    await click("Continue");
  };
  // Collides with the folder of app 2, not with its name "Trams". The folder is what counts here,
  // so renaming the app alone must still be possible.
  await rename("trams");
  await expect.element(screen.getByText("A folder named trams already exists.")).toBeVisible();
  await expect.element(screen.getByRole("button", { name: /and folder/ })).toBeDisabled();
  await click(/^Rename app only/);
  await expect.element(title()).toHaveTextContent("trams");
  await rename("Late Bus");
  await click(/^Rename app and folder/);
  await expect.element(title()).toHaveTextContent("Late Bus");
  // The first request repeats the old folder "night-bus", which is how a rename of the app alone
  // looks to the host. The second has a folder derived from the name: "Late Bus" becomes
  // "late-bus".
  expect(host.take(appContracts.renameApp)).toEqual([
    { appId: 1, appName: "trams", appPath: "night-bus" },
    { appId: 1, appName: "Late Bus", appPath: "late-bus" },
  ]);
});

test("the folder alone is renamed and moved", async () => {
  const { screen, click, choose } = await openDetails(1);
  await choose("Rename folder");
  const field = screen.getByPlaceholder("Enter new folder name");
  // The field starts from the folder "night-bus", not from the app's name "Night Bus".
  await expect.element(field).toHaveValue("night-bus");
  // Has two characters that the folder name can't keep: the colon turns into a hyphen and nothing
  // is left of the question mark at the end, so "Bus: late?" gives "Bus- late". The parent
  // /projects stays as it was.
  await field.fill("Bus: late?");
  await expect.element(screen.getByText("The folder will be named Bus- late.")).toBeVisible();
  await click("Rename Folder");
  await expect.element(screen.getByText("/projects/Bus- late")).toBeVisible();

  // A cancelled picker has to close the dialog without moving anything. The answer is replaced
  // below, so the same steps then run with a chosen folder.
  host.answer(appContracts.selectAppLocation, () => ({ path: null, canceled: true }));
  await choose("Move folder");
  await click("Select Folder");
  // Waits until the first dialog has gone, so that the next steps act on the second opening and
  // not on the one that is fading out.
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  host.answer(appContracts.selectAppLocation, () => ({ path: "/disk", canceled: false }));
  await choose("Move folder");
  await click("Select Folder");
  await expect.element(screen.getByText("/disk/Bus- late")).toBeVisible();
  // The second request is looked at: the picker starts in the parent of the app's folder,
  // "/projects", rather than in the folder itself. Below, two pickers but a single move show that
  // the cancelled one changed nothing.
  expect(host.take(appContracts.selectAppLocation)[1]).toEqual({ defaultPath: "/projects" });
  expect(host.take(appContracts.changeAppLocation)).toHaveLength(1);
});

test("a copy under a free name is shown with a chat of its own", async () => {
  // Takes the very name that the dialog suggests for "Night Bus", so it opens with a name that
  // can't be used and a disabled button.
  host.addApp({ name: "Night Bus-copy" });
  const { screen, address, click, choose, store } = await openDetails(1);
  await choose("Copy app");
  await expect.element(screen.getByText(/Please choose another name/)).toBeVisible();
  const copy = screen.getByRole("button", { name: /^Copy app without history/ });
  await expect.element(copy).toBeDisabled();
  await screen.getByLabelText("New project name").fill("Day Bus");
  const file = { appId: 1, filePath: "costs.xlsx" };
  // Marks a file of app 1 as edited but not saved. The copy must then be refused with a message,
  // and the dialog must stay usable for another try once the file counts as saved.
  store.set(publishEditStateAtom, file, { ...savedState, isDirty: true });
  await copy.click();
  await expect.element(screen.getByText(/Save or discard your edits/)).toBeVisible();
  store.set(publishEditStateAtom, file, savedState);
  await copy.click();
  // The page was opened at "/?appId=1", which doesn't match, so this waits for the navigation at
  // the end of the copy. The id is compared afterwards, when the host surely knows the new app.
  await expect.poll(address).toMatch(/^\/app-details\?appId=\d+$/);
  const appId = host.apps.find(({ name }) => name === "Day Bus")!.id;
  expect(address()).toBe(`/app-details?appId=${appId}`);
  expect(store.get(selectedAppIdAtom)).toBe(appId);
  // One chat in all, and it belongs to the copy: the original gets none.
  expect(host.chats.map((chat) => chat.appId)).toEqual([appId]);
  expect(host.take(appContracts.copyApp)).toEqual([
    { appId: 1, newAppName: "Day Bus", withHistory: false },
  ]);
  await click("Back");
});

test("a chat project keeps its folder, whatever is done with it", async () => {
  const { screen, address, click, title, store } = await openDetails(3);
  await click("Rename app");
  await screen.getByPlaceholder("Enter new app name").fill("Boats");
  await click("Continue");
  await expect.element(title()).toHaveTextContent("Boats");
  // No question about the folder comes up after "Continue", and the empty path is sent back
  // unchanged.
  expect(host.take(appContracts.renameApp)).toEqual([{ appId: 3, appName: "Boats", appPath: "" }]);

  await click("More options");
  // "Delete" is the single item left, because renaming, moving and copying a folder are not
  // offered for a chat project.
  expect(screen.getByRole("menuitem").elements()).toHaveLength(1);
  await screen.getByRole("menuitem", { name: "Delete" }).click();
  await expect.element(screen.getByText(/a folder that you chose stays/)).toBeVisible();
  await click("Delete App");
  await expect.poll(address).toBe("/");
  // False although the user's folder stays, as the text in the dialog says: for a chat project
  // that doesn't hang on this flag.
  expect(host.take(appContracts.deleteApp)).toEqual([{ appId: 3, keepProjectFiles: false }]);
  expect(store.get(selectedAppIdAtom)).toBeNull();
});

test("the folder of a project that is used in place stays, unless the user wants it away", async () => {
  // Set on the host's own object before the page is opened, so that the list which the page loads
  // already has it.
  host.apps[0]!.isUsedInPlace = true;
  const { screen, click } = await openDetails(host.apps[0]!.id);
  await click("More options");
  await screen.getByRole("menuitem", { name: "Delete" }).click();
  await expect.element(screen.getByRole("checkbox", { name: /^Keep/ })).toBeChecked();
});

test("a double click opens one new chat; later the newest one opens", async () => {
  const { screen, address, click, store } = await openDetails(1);
  const button = screen.getByRole("button", { name: "Open in Chat" });
  await expect.element(button).toBeEnabled();
  // Merely opening the page selects its app and clears the chat, before anything is clicked.
  expect([store.get(selectedAppIdAtom), store.get(selectedChatIdAtom)]).toEqual([1, null]);
  // Both clicks come before the new chat is shown, and still one chat may be created.
  await button.dblClick();
  await expect.poll(address).toMatch(/^\/chat/);
  expect(host.take(chatContracts.createChat)).toHaveLength(1);
  // Dated 1970, so the chat that was added last is not the newest one. The page must go by age and
  // open the other.
  host.addChat({ id: 7, appId: 1, createdAt: new Date(0) });
  await click("Open in Chat");
  expect(address()).toBe(`/chat?id=${host.chats[0]?.id}&appId=1`);
});

test("a new name that waits for other work keeps nobody from the rest", async () => {
  // Keeps the rename pending until the test resolves it, which leaves time to close its dialog and
  // open another.
  const renamed = Promise.withResolvers<{ name: string; path: string }>();
  const { screen, click, choose } = await openDetails(1);
  host.answer(appContracts.renameApp, () => renamed.promise);
  await click("Rename app");
  await screen.getByPlaceholder("Enter new app name").fill("Late Bus");
  await click("Continue");
  await click(/^Rename app and folder/);
  await click("Close");
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  await choose("Rename folder");
  // Ends the first rename while the folder dialog is open. Its late call of close belongs to an
  // older opening and must not shut the dialog that is shown now.
  renamed.resolve({ name: "Late Bus", path: "late-bus" });
  await expect.poll(() => host.take(appContracts.listApps).length).toBeGreaterThan(0);
  await expect.element(screen.getByPlaceholder("Enter new folder name")).toBeVisible();
});

test("a copy that waits for other work carries nobody off who has closed its dialog", async () => {
  // Keeps the copy pending, so that the dialog can be closed while the host is still at work.
  const copied = Promise.withResolvers<{ app: (typeof host.apps)[number] }>();
  const { screen, store, click, choose } = await openDetails(1);
  host.answer(appContracts.copyApp, () => copied.promise);
  await choose("Copy app");
  await click(/^Copy app with history/);
  await click("Close");
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  copied.resolve({ app: host.addApp({ name: "Night Bus-copy" }) });
  // The copy still gets its chat after the dialog was closed. Waiting for it also makes sure that
  // the step which could have selected the copy has passed.
  await expect.poll(() => host.chats).toHaveLength(1);
  expect(store.get(selectedAppIdAtom)).toBe(1);
});
