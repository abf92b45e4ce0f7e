/*
 * Runs the file tree panel in a real browser page against a host whose answers each test sets.
 * Most tests render the panel through one helper, act by mouse and keyboard, and then check the
 * rows, the shared store or the requests that the host has received. The last two need no page:
 * they call the mention and filter functions directly. Because the list of files is fixed when a
 * test renders, whatever appears later comes from the panel's own state or from the store.
 */
import { createStore, useAtomValue } from "jotai";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { gitContracts, type UncommittedFile } from "#bridge/contracts/git.ts";
import { symlinkContracts } from "#bridge/contracts/symlink.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import "#ui/styles/base.css";
import { AppFileEditor } from "../editor/app-file-editor.tsx";
import {
  editStatesAtom,
  keptEditsAtom,
  publishEditStateAtom,
  savedState,
} from "../editor/edit-states.ts";
import { monaco } from "../monaco/monaco.ts";
import { FileTreePanel } from "./file-tree-panel.tsx";
import { withFileMention } from "./mention-button.tsx";
import { buildFileTree, filterFileTree, visibleNodes } from "./tree-nodes.ts";

const appId = 3;

async function showTree(
  files: string[],
  uncommitted: Pick<UncommittedFile, "path" | "status">[] = [],
) {
  const host = new TestHost();
  // The line counts play no part in the markers, so tests give only a path and a status.
  host.answer(gitContracts.getUncommittedFiles, () =>
    uncommitted.map((file) => ({ ...file, additions: 0, deletions: 0 })),
  );
  // Each call has a store of its own, so a selection or edit from one test cannot reach the next.
  const store = createStore();
  await renderWithToasts(
    () => (
      <div style={{ height: 400 }}>
        <FileTreePanel appId={appId} files={files} appRootPath="/apps/shop" />
      </div>
    ),
    { store },
  );
  return { host, store };
}

/**
 * Reads the rows that exist in the page, in order, as "src/b.ts unsaved". Without a marker the
 * second part is empty and `trim` leaves the path alone.
 */
const rows = () =>
  [...document.querySelectorAll<HTMLElement>("[role=treeitem]")].map(({ dataset }) =>
    [dataset["path"], dataset["marker"]].join(" ").trim(),
  );
/**
 * A row's title is its full path, and `exact` keeps "a.ts" from also finding "src/a.ts".
 */
const row = (path: string) => page.getByTitle(path, { exact: true });
const item = (name: string) => page.getByRole("menuitem", { name, exact: true });
/**
 * Waits for the menu to go, so that the next call cannot find an item of the old one.
 */
async function choose(path: string, name: string): Promise<void> {
  await row(path).click({ button: "right" });
  await item(name).click();
  await expect.element(page.getByRole("menu")).not.toBeInTheDocument();
}

test("the Tab key goes from a row to its buttons, and back", async () => {
  await showTree(["a.ts", "b.ts"]);
  // The click puts the focus into the search field, from where one Tab leads to the first row.
  await page.getByTestId("file-tree-search").click();
  await userEvent.tab();
  await expect.element(row("a.ts")).toHaveFocus();
  await userEvent.tab();
  // The row's buttons are created only once it has had the pointer or the focus.
  await expect.element(row("a.ts").getByRole("button").first()).toHaveFocus();
  await userEvent.tab({ shift: true });
  await expect.element(row("a.ts")).toHaveFocus();
});

test("a text is searched for anew each time, since other programs change files too", async () => {
  const { host } = await showTree(["shop.ts"]);
  const field = page.getByTestId("file-tree-search");
  // The same text is searched twice with different answers, so a result remembered from the first
  // round would fail the second.
  for (const path of ["a.ts", "b.ts"]) {
    host.answer(appContracts.searchAppFiles, () => [
      { path, matchesContent: true, snippets: [{ before: "", match: "tea", after: "", line: 1 }] },
    ]);
    await field.fill("tea");
    await expect.element(page.getByText(path)).toBeVisible();
    // An empty search brings back the tree, which shows that the earlier results are gone before
    // the next round.
    await field.fill("");
    await expect.poll(rows).toEqual(["shop.ts"]);
  }
});

test("a match shows its line, also when it is clicked again after a look elsewhere", async () => {
  const host = new TestHost();
  const matches = { "a.ts": [5, 90], "b.ts": [1] };
  host.answer(appContracts.readAppFile, () => "line\n".repeat(200));
  host.answer(appContracts.searchAppFiles, () =>
    Object.entries(matches).map(([path, lines]) => ({
      path,
      matchesContent: true,
      snippets: lines.map((line) => ({ before: "", match: `${path}:${line}`, after: "", line })),
    })),
  );
  function CodePanes() {
    // The file's path is the editor's key: another file makes a new editor, while another line of
    // the same file keeps the one that is there.
    const file = useAtomValue(selectedCodeFileAtom);
    return (
      <div style={{ display: "flex", height: 400 }}>
        <FileTreePanel appId={appId} files={[]} appRootPath="/apps/shop" />
        {file && (
          <div style={{ width: 300 }}>
            <AppFileEditor
              key={file.path}
              appId={appId}
              filePath={file.path}
              initialLine={file.line}
              persistCursor
            />
          </div>
        )}
      </div>
    );
  }
  await renderWithToasts(CodePanes, { store: createStore() });
  await page.getByTestId("file-tree-search").fill("line");
  for (const path of Object.keys(matches)) await page.getByText(path, { exact: true }).click();

  // A function, because changing files replaces the editor; the newest is last in the list.
  const view = () => monaco.editor.getEditors().at(-1);
  // The cursor's line counts only if it is also within the visible ranges, since a cursor can be
  // right while the view is elsewhere.
  const shownLine = () => {
    const line = view()?.getPosition()?.lineNumber ?? 0;
    const isInView = view()
      ?.getVisibleRanges()
      .some((range) => range.startLineNumber <= line && line <= range.endLineNumber);
    return [view()?.getModel()?.uri.path.split("/").at(-1), isInView ? line : "out of view"].join(
      ":",
    );
  };
  // The third match returns to a file that was opened before, but at another line.
  for (const match of ["a.ts:5", "b.ts:1", "a.ts:90"]) {
    await page.getByText(match).click();
    await expect.poll(shownLine).toBe(match);
  }
  view()?.setScrollTop(0);
  await expect.poll(shownLine).toBe("a.ts:out of view");
  await page.getByText("a.ts:90").click();
  await expect.poll(shownLine).toBe("a.ts:90");
});

test("folders come first, two levels start open, and markers rise to the folders", async () => {
  // "new/" stands for the whole folder, so the files in it get markers, but "newer.ts" must not.
  // The deleted README.md stays unmarked. "new/sub/deep" is on the third level and starts closed,
  // so its b.ts has no row.
  const { store } = await showTree(
    ["README.md", "new/a.ts", "new/sub/deep/b.ts", "newer.ts", "src/b.ts", "src/c.ts"],
    [
      { path: "new/", status: "added" },
      { path: "src/b.ts", status: "modified" },
      { path: "src/c.ts", status: "modified" },
      { path: "README.md", status: "deleted" },
    ],
  );
  // "src" holds both kinds of change and must show "unsaved", while "src/c.ts" keeps its own
  // marker.
  store.set(
    editStatesAtom,
    // The second has been deleted or renamed since, and a row must still lead to its edits.
    new Map(
      ["src/b.ts", "src/gone.ts"].map((filePath) => [
        filePath,
        { ...savedState, appId, filePath, isDirty: true },
      ]),
    ),
  );
  // This file is not in the list either; edits kept from an earlier run are enough to give it a
  // row.
  store.set(keptEditsAtom({ appId, filePath: "src/crashed.xlsx" }), "what an earlier run has left");
  await expect
    .poll(rows)
    .toEqual([
      "new uncommitted",
      "new/sub uncommitted",
      "new/sub/deep uncommitted",
      "new/a.ts uncommitted",
      "src unsaved",
      "src/b.ts unsaved",
      "src/c.ts uncommitted",
      "src/crashed.xlsx unsaved",
      "src/gone.ts unsaved",
      "newer.ts",
      "README.md",
    ]);
});

test("a long tree renders only the rows in view, and the arrow keys reach beyond them", async () => {
  // The names run from 1000.ts to 5999.ts, all of equal length, so their order as text is also
  // their order as numbers.
  const { store } = await showTree(Array.from({ length: 5_000 }, (_, n) => `${1000 + n}.ts`));
  await row("1000.ts").click();
  // A height of 400 holds about 17 rows of 24, and the list adds 10 rows' height beyond the view,
  // which stays well below 50.
  expect(rows().length).toBeLessThan(50);
  for (let n = 1001; n <= 1030; n++) {
    // An arrow key can only move to a row that exists, so each press waits for the next row.
    await expect.element(row(`${n}.ts`)).toBeInTheDocument();
    await userEvent.keyboard("{ArrowDown}");
  }
  await userEvent.keyboard("{Enter}");
  expect(store.get(selectedCodeFileAtom)?.path).toBe("1030.ts");
});

test("a refused name keeps its dialog open; renaming the open file closes it, and what is new shows", async () => {
  const { host, store } = await showTree(["a.ts", "b.ts", "src/c.ts"]);
  // Only "dist" is refused by this answer. It would accept "b.ts", so that refusal comes from the
  // panel's side.
  host.answer(fileManagerContracts.movePaths, ({ entries }) => ({
    results: entries.map(({ to }) => ({ path: to, ok: to !== "dist" })),
  }));
  const submit = async (name: string) => {
    await page.getByTestId("file-tree-name-input").fill(name);
    await userEvent.keyboard("{Enter}");
  };
  // Opens the file first, so that the rename has a selection to clear.
  await row("a.ts").click();
  await choose("a.ts", "Rename");
  await submit("b.ts");
  await expect.element(page.getByText('"b.ts" already exists')).toBeVisible();
  await submit("dist");
  await expect.element(page.getByText("Rename failed")).toBeVisible();
  // Publishes the edit state as an open editor would. While it is dirty the rename is held back
  // and the file stays selected.
  const setEdited = (isDirty: boolean) =>
    store.set(publishEditStateAtom, { appId, filePath: "a.ts" }, { ...savedState, isDirty });
  setEdited(true);
  await submit("c.ts");
  await expect.element(page.getByText('Save or discard your edits to "a.ts" first')).toBeVisible();
  expect(store.get(selectedCodeFileAtom)).not.toBeNull();
  setEdited(false);
  // Spaces around the name do not stop the rename.
  await submit(" c.ts ");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(store.get(selectedCodeFileAtom)).toBeNull();

  host.accept(fileManagerContracts.createFile);
  // Another file is selected first, so the new one has to replace it.
  await row("b.ts").click();
  await choose("src", "New file");
  await submit("d.ts");
  await expect.poll(() => store.get(selectedCodeFileAtom)?.path).toBe("src/d.ts");

  host.accept(fileManagerContracts.createFolder);
  // The new folder is in no file's path, so its row depends on the panel's own list of new
  // folders, and the rename has to change that list.
  await choose("src", "New folder");
  await submit("pages");
  await choose("src/pages", "Rename");
  await submit("views");
  await expect.element(row("src/views")).toBeVisible();
  await expect.element(row("src/pages")).not.toBeInTheDocument();
});

test("what is typed over the name of a file leaves its ending", async () => {
  // Both names contain dots, but only the file has an ending to keep: "stock.v1.xlsx" becomes
  // "May.xlsx", and the folder becomes just "May".
  const { host } = await showTree(["stock.v1.xlsx", "Invoices 01.2027/a.ts"]);
  host.answer(fileManagerContracts.movePaths, ({ entries }) => ({
    results: entries.map(({ to }) => ({ path: to, ok: true })),
  }));
  for (const name of ["stock.v1.xlsx", "Invoices 01.2027"]) {
    await choose(name, "Rename");
    // Types without clicking the field, so the dialog itself must have focused it and selected the
    // part to replace.
    await userEvent.keyboard("May{Enter}");
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  }
  expect(host.take(fileManagerContracts.movePaths)).toMatchObject([
    { entries: [{ to: "May.xlsx" }] },
    { entries: [{ to: "May" }] },
  ]);
});

test("what was cut can be pasted until it has moved; a cancelled conflict moves nothing", async () => {
  const { host } = await showTree(["full/a.ts", "locked/x.ts", "open/x.ts", "a.ts"]);
  // Only moves into "open" succeed, so the paste into "locked" fails and what was cut has to
  // remain available.
  host.answer(fileManagerContracts.movePaths, ({ entries }) => ({
    results: entries.map(({ to }) => ({ path: to, ok: to.startsWith("open/") })),
  }));
  await choose("a.ts", "Cut");
  // "full" already has an a.ts, which brings up the conflict dialog. After Cancel no request may
  // be sent, and the list at the end has none for this folder.
  await choose("full", "Paste");
  await page.getByRole("button", { name: "Cancel" }).click();
  await choose("locked", "Paste");
  await choose("open", "Paste");
  // Opens the menu without choosing, to see that the successful move has used up the cut.
  await row("open").click({ button: "right" });
  await expect.element(item("Paste")).toHaveAttribute("aria-disabled", "true");
  expect(host.take(fileManagerContracts.movePaths)).toMatchObject([
    { entries: [{ from: "a.ts", to: "locked/a.ts" }] },
    { entries: [{ from: "a.ts", to: "open/a.ts" }] },
  ]);
});

test("an entry shows that it is a link once its menu has opened, and the link is removed", async () => {
  const { host } = await showTree(["shared.ts"]);
  // The panel asks about an entry when its menu opens, so "Remove link" appears only after this
  // answer and the click waits for it.
  host.answer(symlinkContracts.getEntryInfo, () => ({ isSymlink: true, linkTarget: null }));
  host.accept(symlinkContracts.remove);
  await choose("shared.ts", "Remove link");
  await expect.element(page.getByText('Removed link "shared.ts"')).toBeVisible();
  expect(host.take(symlinkContracts.remove)).toEqual([{ appId, path: "shared.ts" }]);
});

// The cases are an empty text, trailing spaces that become one, a file already mentioned, and a
// longer name that merely starts with the same path.
test.each([
  ["", "@file:src/a.ts "],
  ["Fix  ", "Fix @file:src/a.ts "],
  ["Fix @file:src/a.ts now", "Fix @file:src/a.ts now"],
  ["@file:src/a.tsx", "@file:src/a.tsx @file:src/a.ts "],
])("mentioning a file after %j gives %j", (text, expected) => {
  expect(withFileMention(text, "src/a.ts")).toBe(expected);
});

test("a filter keeps what matches by name, and the folders that lead to it", () => {
  const tree = buildFileTree(["plans/b.md", "docs/Plan.md", "docs/c.md"], ["empty"]);
  // Treats every folder as open, so a missing path was dropped by the filter and not hidden in a
  // closed folder.
  const pathsFor = (text: string) =>
    visibleNodes(filterFileTree(tree, text), () => true).map(({ path }) => path);
  // "plans" matches by its own name, but its b.md does not and is left out. "docs" stays only
  // because it leads to Plan.md. A blank filter keeps even the empty folder.
  expect(pathsFor("PLAN")).toEqual(["docs", "docs/Plan.md", "plans"]);
  expect(pathsFor(" ")).toContain("empty");
});
