/*
 * Drives the media page in a browser against a test host that answers the media requests.
 * openFolder sets up two apps, renders the page and opens the folder of the first; choose then
 * picks an entry from the menu of one tile. The tests go through paging, renaming, a failed
 * preview and moving, checking what is on screen and, for renaming and moving, what the host was
 * asked to do.
 */
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { mediaContracts } from "#bridge/contracts/media.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";
import { TestLibrary } from "#ui/navigation/test-support/test-library.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import "#ui/styles/base.css";
import { MediaPage } from "./media-page.tsx";

/**
 * Exact names keep "Delete" apart from "Delete Image" and "Move" from "Move To". The option has no
 * effect on a regular expression.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * Matches a part of the text and returns a retrying assertion, which has to be awaited.
 */
const text = (content: string) => expect.element(page.getByText(content, { exact: false }));

/**
 * Blog gets no media; it is there as the app an image can be moved to.
 */
async function openFolder(fileCount: number) {
  const host = new TestLibrary();
  const owner = { appId: host.addApp({ name: "Shop" }).id, appName: "Shop" };
  const blog = host.addApp({ name: "Blog" });
  // Reassigned by remove and read anew on each listing, so a fetch after a change returns the
  // shorter list.
  let files = Array.from({ length: fileCount }, (_, index) => ({
    ...owner,
    fileName: `fox.${index + 1}.png`,
    filePath: `/shop/fox.${index + 1}.png`,
    sizeBytes: 1,
    modifiedAtMs: 1,
    mimeType: "image/png",
  }));
  // Serves deleting and moving alike, since both take the file out of Shop. The listing does not
  // show it under Blog.
  const remove = ({ fileName }: { fileName: string }) => {
    files = files.filter((file) => file.fileName !== fileName);
  };
  host.answer(mediaContracts.listAllMedia, () => ({
    apps: [{ ...owner, appPath: "/shop", files }],
  }));
  host.answer(mediaContracts.deleteMediaFile, remove);
  host.answer(mediaContracts.moveMediaFile, remove);
  const machines = new TestMachineHost(() => ({ jobs: [] }));
  await renderWithToasts(() => (
    <RemoteMachineProvider connection={machines}>
      <MediaPage />
    </RemoteMachineProvider>
  ));
  await button(/media files/).click();
  return { host, blog };
}

async function choose(fileName: string, action: string) {
  await button(`Media actions for ${fileName}`).click();
  await page.getByRole("menuitem", { name: action }).click();
}

// 49 files are one more than a page holds, so the second page has a single tile.
test("the pages follow the search and the files that are left", async () => {
  await openFolder(49);
  const search = page.getByLabelText("Search library");
  await button("Next media page").click();
  await text("Showing 49–49 of 49").toBeVisible();
  // All 49 names still match, whatever the case, so the page count stays at 2 and the return to
  // page 1 comes from the new search alone.
  await search.fill("FOX");
  await text("Page 1 of 2").toBeVisible();
  // The folder stays listed because the page trims the search, but the open panel counts the blank
  // and finds no file.
  await search.fill("fox ");
  await text("No files match your search.").toBeVisible();
  await search.fill("");

  // Works only if clearing the search led to page 1 and not back to page 2, where this button is
  // disabled.
  await button("Next media page").click();
  await choose("fox.49.png", "Delete Image");
  await button("Delete").click();
  // The last tile of page 2 is gone, so the panel must fall back to the first page, where
  // fox.1.png is.
  await text("(48 files)").toBeVisible();
  await expect.element(button("Preview fox.1.png")).toBeVisible();
  await button("Back to folders").click();
  // The closed folder's card takes the focus, so a keyboard user goes on from the same place.
  await expect.element(button(/48 media files/)).toHaveFocus();
});

test("a refused name keeps the dialog open", async () => {
  const { host } = await openFolder(2);
  host.answer(mediaContracts.renameMediaFile, () => Promise.reject(new Error("Name taken")));
  await choose("fox.1.png", "Rename Image");
  const name = page.getByRole("textbox", { name: "New image name" });
  // Only the last extension is cut off: "fox.1.png" gives "fox.1". As this is the present name,
  // saving is off.
  await expect.element(name).toHaveValue("fox.1");
  await expect.element(button("Save")).toBeDisabled();
  await name.fill("a/b");
  await text("Name contains invalid characters").toBeVisible();
  await name.fill(" fox.2 ");
  await userEvent.keyboard("{Enter}");
  await text("Name taken").toBeVisible();
  await expect.element(name).toBeVisible();
  // The name reached the host without its outer blanks, though the request was refused.
  expect(host.take(mediaContracts.renameMediaFile)).toMatchObject([{ newBaseName: "fox.2" }]);
});

test("the preview of a file that does not load says so", async () => {
  await openFolder(2);
  await button("Preview fox.1.png").click();
  await text("This file can't be shown").toBeVisible();
  await expect.element(button("Open file")).toBeVisible();
});

test("an image moves to another app, never to its own", async () => {
  const { host, blog } = await openFolder(2);
  await choose("fox.2.png", "Move To");
  await page.getByRole("combobox", { name: "Select target app" }).click();
  // The assertion needs exactly one matching element, so it also proves that Shop is not offered.
  await expect.element(page.getByRole("option")).toHaveTextContent("Blog");
  await page.getByRole("option").click();
  await button("Move").click();
  await text("(1 file)").toBeVisible();
  expect(host.take(mediaContracts.moveMediaFile)).toMatchObject([{ targetAppId: blog.id }]);
});
