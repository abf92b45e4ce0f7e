/*
 * Runs the whole files panel in a browser against a host with prepared answers. The tests cover
 * what deleting a folder does to the open file, a folder that can't be read, names with direction
 * characters, and the focus when the chat is hidden. Each test sets its answers before it renders,
 * because the panel asks for the list at once.
 */
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { type ChatProjectEntry, chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import "#ui/styles/base.css";
import { ChatProjectFilesPanel } from "./chat-project-files-panel.tsx";

/**
 * `maps.png` begins with the name of the folder `maps` but lies outside it, so comparing bare
 * prefixes would close the wrong file.
 */
const entries: ChatProjectEntry[] = [
  { name: "maps", path: "maps", type: "dir" },
  { name: "bay.png", path: "maps/bay.png", type: "file" },
  { name: "maps.png", path: "maps.png", type: "file" },
];

/**
 * Without `exact`, the title `maps` would match the other two rows as well.
 */
const row = (path: string) => page.getByRole("tree").getByTitle(path, { exact: true });
const nothingSelected = page.getByText(/^Select a file to preview it/);

const renderPanel = () =>
  renderWithToasts(() => (
    <div style={{ width: 900, height: 400 }}>
      <ChatProjectFilesPanel projectId={3} />
    </div>
  ));

test.each([
  ["maps/bay.png", true],
  ["maps.png", false],
])("deleting the folder maps while %s shows closes the viewer: %s", async (path, closes) => {
  const host = new TestHost();
  // The list still names the deleted folder afterwards, so the viewer closes because of the
  // deletion and not because an entry is missing.
  host.answer(chatProjectContracts.listFiles, () => entries);
  host.answer(fileManagerContracts.deletePaths, () => ({ results: [{ path: "maps", ok: true }] }));
  await renderPanel();
  await row("maps").click();
  await row(path).click();
  await expect.element(nothingSelected).not.toBeInTheDocument();

  await row("maps").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // `query` does not wait, which is why the dialog has to be gone first.
  expect(nothingSelected.query() !== null).toBe(closes);
});

test("a project whose folder can't be read does not pass for an empty one", async () => {
  const host = new TestHost();
  let isDriveThere = false;
  host.answer(chatProjectContracts.listFiles, () => {
    if (!isDriveThere) throw new Error("The drive is not there");
    return entries;
  });
  await renderPanel();
  await expect.element(page.getByText(/The drive is not there/)).toBeVisible();
  // An empty list with an error must not show the invitation to create a first document.
  expect(page.getByText("No files yet.").query()).toBeNull();
  isDriveThere = true;
  await page.getByRole("button", { name: "Retry" }).click();
  await expect.element(row("maps.png")).toBeVisible();
});

test("a name shows what turns its letters round", async () => {
  // U+202E turns the direction of the text after it, so a plain display would read "billexe.pdf"
  // for a program.
  const name = "bill\u202Efdp.exe";
  const entry: ChatProjectEntry = { name, path: name, type: "file" };
  new TestHost().answer(chatProjectContracts.listFiles, () => [entry]);
  await renderPanel();
  await expect.element(row(name)).toHaveTextContent("bill⟨U+202E⟩fdp.exe");
});

test("who hides the chat types on in his document", async () => {
  new TestHost().answer(chatProjectContracts.listFiles, () => entries);
  await renderPanel();
  // Stands for the user's document. It lies outside the panel, so it keeps the focus only if the
  // pressed button does not take it.
  const field = document.body.appendChild(document.createElement("textarea"));
  onTestFinished(() => field.remove());
  field.focus();
  await page.getByRole("button", { name: "Full mode (hide chat)" }).click();
  await expect.element(page.getByRole("button", { name: "Restore split view" })).toBeVisible();
  expect(document.activeElement).toBe(field);
});
