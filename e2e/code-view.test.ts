/*
 * Drives the code view of a seeded app through editing, versions, search, document previews, file
 * operations and links between projects. The setup writes and commits sample files, opens a chat
 * and leaves the page, folder and git runner in shared variables. The tests have to run in order,
 * because later ones use the files, commits and uncommitted changes of earlier ones. They act
 * through the page and check the outcome on disk, in git or in the page, often by polling because
 * saving lags behind typing. Uncaught page errors are gathered along the way and checked at the
 * very end.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Locator, Page } from "@playwright/test";
import { zipSync } from "fflate";
import { beforeAll, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { seeBriefly, startJourney } from "./journey.ts";

const service = new ModelService({ chunkSize: 100_000 });
const model = new ScriptedModel(service, serveForTests(service));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: { selectedModel: scriptedModelSelection, autoApproveChanges: true },
}));

/**
 * Assigned in beforeAll, so the helpers below may be called only from there on. The folder and git
 * runner stay with the first app even when the page later moves to another project.
 */
let page: Page;
let folder: string;
let git: (...args: string[]) => string;
const pageErrors: string[] = [];

/**
 * Decoding as utf8 keeps a byte order mark and the line ends as they are, so comparisons see both.
 */
const read = (path: string) => readFileSync(join(folder, path), "utf8");
function write(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
}

/**
 * Matches the full path, so "a" finds the folder itself and not the files in it.
 */
const row = (path: string) => page.locator(`[role=treeitem][data-path="${path}"]`);
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * hasText matches a part of the line, so a short piece that occurs once in the open file is
 * enough.
 */
const code = (text: string) => page.locator(".view-line", { hasText: text });

async function choose(path: string, item: string): Promise<void> {
  await row(path).click({ button: "right" });
  await page.getByRole("menuitem", { name: item, exact: true }).click();
}

async function submit(field: Locator, text: string): Promise<void> {
  await field.fill(text);
  await field.press("Enter");
}

/**
 * insertText sends the text as one input without key presses, so a line break in it is not an
 * Enter key. The click only places the cursor somewhere in the line; End then moves it behind the
 * last character.
 */
async function typeAfter(line: string, text: string): Promise<void> {
  await code(line).click();
  await page.keyboard.press("End");
  await page.keyboard.insertText(text);
}

async function commit(message: string): Promise<void> {
  await page.getByTestId("editor-commit-button").click();
  await page.getByTestId("editor-commit-message-input").fill(message);
  await page.getByTestId("editor-commit-confirm-button").click();
  await page.getByTestId("editor-commit-dialog").waitFor({ state: "detached" });
  // The folder's marker also stands for changes in the files below it. Waiting for it to go
  // ensures that the tree has caught up with the commit, but it works only for changes under "a".
  await expect.poll(() => row("a").getAttribute("data-marker")).toBeNull();
}

async function askModelToWrite(path: string, content: string): Promise<void> {
  // The reply is set up before the prompt is sent, so that it is there when the model is asked.
  model.reply(formatResponseTag("write", { path }, content));
  await submit(page.getByRole("textbox", { name: "Message", exact: true }), `Write ${path}.`);
}

beforeAll(async () => {
  const { studio } = journey;
  const app = await studio.seedIdleApp("Slipway Sauna");
  ({ folder, git } = app);
  // The first rows of the tree: only those in view exist.
  write("a/tides.ts", '\uFEFFexport const high = "13:25";\r\nexport const low = "07:10";\r\n');
  // The image path is relative to the note, so the preview has to find logo.svg in the same
  // folder.
  write("a/notes.md", "# Opening hours\n\nFrom **dawn** to dusk.\n\n![Pier](logo.svg)\n");
  // The 1536 bytes are the unpacked size: 1536 / 1024 gives the "1.5 KB" that the archive's
  // preview must show.
  write("a/photos.zip", zipSync({ "pier.txt": new Uint8Array(1536) }));
  // The script would rename the window if it ran with access to it; the size of 90 by 60 later
  // proves that the picture was really drawn.
  write(
    "a/logo.svg",
    `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60" fill="teal"/><script>top.document.title = "taken"</script></svg>`,
  );
  // Counts what a script in a document can get hold of. An attempt that throws or yields nothing
  // is filtered out, and the fetch adds 1 if it resolves at all, whatever its status. With storage
  // and the file request open but the rest closed, the page would say "reached 2".
  write(
    "a/probe.html",
    `<body><script>
    const attempts = [() => parent.document, () => localStorage, () => parent.hostBridge, () => hostBridge];
    const reached = attempts.filter((attempt) => { try { return attempt(); } catch {} });
    fetch("/velkrin-studio-file/file/${app.id}/package.json").then(() => 1, () => 0)
      .then((read) => document.body.append("reached " + (reached.length + read)));
  </script>`,
  );
  write("b/notes.md", "# Prices\n");
  // The sample with CRLF line ends must go in unchanged, without git's check for line ends that
  // would not survive a round trip.
  git("-c", "core.safecrlf=false", "add", "-A");
  // The identity is passed along, so the commit does not depend on the machine's git settings.
  git("-c", "user.name=Ann", "-c", "user.email=ann@example.com", "commit", "-m", "Add samples");
  const chatId = await studio.request(chatContracts.createChat, {
    appId: app.id,
    initialChatMode: "build",
  });
  page = await studio.open(`/chat?id=${chatId}&appId=${app.id}`);
  // Errors thrown before this point are not collected, as the listener is added after the page has
  // opened.
  page.on("pageerror", (error) => pageErrors.push(error.stack ?? error.message));
  await button("Code").click();
});

test("Monaco loads with the first file; an edit keeps line ends and is committed from its diff", async () => {
  await row("a/tides.ts").waitFor();
  const hasMonaco = () => page.evaluate(() => "MonacoEnvironment" in globalThis);
  expect(await hasMonaco()).toBe(false);
  await row("a/tides.ts").click();
  // dispatchEvent returns false once a listener has cancelled the event. The negation therefore
  // gives true while the page would hold the user back because of unsaved text.
  const asksToStay = () => !dispatchEvent(new Event("beforeunload", { cancelable: true }));
  // Typed text is saved after a pause, on a busy machine before the next look from here.
  const hasAsked = page.waitForFunction(asksToStay, null, { polling: 50 });
  await typeAfter("07:10", "\nexport const = ;");
  // The wait was started before typing, since the unsaved state may already be over by the time
  // typing returns.
  await hasAsked;
  expect(await hasMonaco()).toBe(true);
  await page.keyboard.press("ControlOrMeta+S");
  // Only the TypeScript worker finds this.
  await page.locator(".squiggly-error").first().waitFor();
  await expect.poll(() => row("a/tides.ts").getAttribute("data-marker")).toBe("uncommitted");
  await expect.poll(() => page.evaluate(asksToStay)).toBe(false);
  // The typed "\n" has to arrive as "\r\n" like the rest of the file, and the byte order mark has
  // to survive. The new line lands before the file's last line end, which therefore closes it.
  expect(read("a/tides.ts")).toBe(
    '\uFEFFexport const high = "13:25";\r\nexport const low = "07:10";\r\nexport const = ;\r\n',
  );

  await page.getByTestId("staged-files-trigger").click();
  await page.getByTestId("staged-file-item").filter({ hasText: "tides.ts" }).click();
  // An inserted line in the diff shows that both sides have loaded before the test leaves for the
  // editor.
  await page.getByTestId("version-diff-editor").locator(".line-insert").first().waitFor();
  await button("Edit latest version").click();
  await commit("Break the tides");
  expect(git("log", "-1", "--format=%s")).toBe("Break the tides");
});

test("an open file follows the model's change, and typing then builds on that", async () => {
  await askModelToWrite("a/tides.ts", 'export const high = "14:02";\n');
  // Else the turn's own version might take the typed text along.
  await expect.poll(() => git("show", "HEAD:a/tides.ts")).toContain("14:02");
  // The open editor must show the new text without being reopened, or this line would not be
  // found.
  await typeAfter("14:02", " // checked");
  // Leaving the file right after typing must not lose the text, which may not have been saved yet.
  await row("a/notes.md").click();
  await expect.poll(() => read("a/tides.ts")).toContain('"14:02"; // checked');
  await expect.poll(() => row("a").getAttribute("data-marker")).toBe("uncommitted");
});

test("the diff of an old version leads to its file in the latest one", async () => {
  // The comment typed in the previous test is still uncommitted. It has to be in the latest
  // version, since the end of this test looks for it there.
  await commit("Check the tides");
  await page.getByTestId("version-history-button").click();
  await page.getByTestId("version-row-3").click();
  // git names no branch while HEAD is detached, so empty output means that the old version is
  // checked out.
  await expect.poll(() => git("branch", "--show-current")).toBe("");
  await page.getByTestId("version-diff-view").getByText("07:10").first().waitFor();
  await button("Edit latest version").click();
  // The old text lacks this comment, so finding it proves that the editor shows the latest file.
  await code("// checked").waitFor();
  await expect.poll(() => git("branch", "--show-current")).toBe("main");
});

test("a search result opens its file at the line", async () => {
  await page.getByTestId("file-tree-search").fill("createRoot(");
  // The count shows that the search has finished; before that, the row could still belong to the
  // unfiltered tree.
  await page.getByText("1 match", { exact: true }).waitFor();
  await row("src/main.tsx").click();
  await page.locator("mark").first().click();
  await page.locator(".active-line-number").waitFor();
  const line = read("src/main.tsx")
    .split("\n")
    .findIndex((text) => text.includes("createRoot("));
  // findIndex counts from 0 and the editor from 1, so a match at index 4 is expected as line "5".
  await expect.poll(() => page.locator(".active-line-number").textContent()).toBe(`${line + 1}`);
  // Later tests look for rows that the search would not list.
  await button("Clear search").click();
});

test("documents render, and their scripts reach nothing of the window", async () => {
  await row("a/probe.html").click();
  // The document sits in a frame within a frame, so the locator has to step through both.
  const frame = page.frameLocator('iframe[title="a/probe.html"]').frameLocator("iframe");
  await frame.getByText("reached 0").waitFor();
  await row("a/logo.svg").click();
  const logo = page.frameLocator('iframe[title="logo.svg"]').locator("img");
  // The box is polled because the picture gets its width of 90 only after it has loaded.
  await expect.poll(() => logo.boundingBox()).toMatchObject({ width: 90 });
  expect(await page.title()).not.toBe("taken");
  await row("a/notes.md").click();
  await page.getByRole("heading", { name: "Opening hours" }).waitFor();
  // A picture in Markdown gets a frame of its own, titled with its alternative text.
  const pier = page.frameLocator('iframe[title="Pier"]').locator("img");
  await expect.poll(() => pier.boundingBox()).toMatchObject({ width: 90 });
  await row("a/photos.zip").click();
  await page.getByText("1 item · 1.5 KB").waitFor();
});

test("files are created, renamed, copied, moved, dropped and deleted", async () => {
  await choose("b", "New file");
  await submit(page.getByTestId("file-tree-name-input"), "draft.md");
  await choose("b/draft.md", "Rename");
  await submit(page.getByTestId("file-tree-name-input"), "rules.md");
  await choose("b/rules.md", "Move to…");
  // Spaces and slashes around the target are dropped, so the file ends up as a/rules.md.
  await submit(page.getByTestId("file-tree-move-input"), " /a/ ");
  await choose("a/rules.md", "Delete");
  await button("Delete").click();
  await row("a/rules.md").waitFor({ state: "detached" });
  expect(existsSync(join(folder, "a/rules.md"))).toBe(false);

  await choose("a/notes.md", "Copy");
  await choose("b", "Paste");
  await button("Apply").click();
  await row("b/notes (2).md").waitFor();
  // The name is taken in the target folder, so the copy becomes "notes (2).md". Both files are
  // compared, because the one already there must keep its own text.
  expect([read("b/notes.md"), read("b/notes (2).md")]).toEqual(["# Prices\n", read("a/notes.md")]);

  // The drop needs a real file outside the app's folder, since the browser is handed a path and
  // not the content.
  const dropped = join(journey.studio.home, "index.html");
  writeFileSync(dropped, "<p>Dropped</p>");
  // The dialog of the paste must be gone first, or it could catch the drop.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await row("a").scrollIntoViewIfNeeded();
  // The events take window coordinates, so the row must be in view before it is measured. A row
  // without a box would give null here.
  const { x, y } = (await row("a").boundingBox())!;
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [dropped], dragOperationsMask: 1 };
  // The browser expects the whole sequence of entering, moving over and dropping. The offset of 40
  // and 10 keeps the pointer inside the row.
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await session.send("Input.dispatchDragEvent", { type, x: x + 40, y: y + 10, data });
  await page.getByRole("radio", { name: "Overwrite" }).click();
  await seeBriefly(page, "Imported 1 item", () => button("Apply").click());
  // The import lands at the top of the project although the pointer was over "a". An index.html is
  // already there, hence the choice to overwrite.
  expect(read("index.html")).toBe("<p>Dropped</p>");
});

test("a chat project shows a linked file, saves it at its source, and lists new documents", async () => {
  const { studio } = journey;
  const project = await studio.request(appContracts.createChatProject, { name: "Handbook" });
  await choose("b/notes.md", "Link to another project…");
  await page.getByRole("combobox", { name: "Target project" }).click();
  await page.getByRole("option", { name: "Handbook" }).click();
  await page.getByLabel("Path in target project").fill("prices.md");
  const linked = 'Linked "b/notes.md" into Handbook';
  await seeBriefly(page, linked, () => button("Create Link").click());

  const chatId = await studio.request(chatContracts.createChat, {
    appId: project.appId,
    initialChatMode: "build",
  });
  // The existing window moves to the new project, so the shared page variable stays valid.
  await studio.open(`/chat?id=${chatId}&appId=${project.appId}`);
  await askModelToWrite("welcome.md", "# Welcome\n");
  await row("welcome.md").waitFor();
  await row("prices.md").click();
  await page.getByRole("radio", { name: "Code" }).click();
  await typeAfter("Prices", " for 2027");
  await page.getByRole("radio", { name: "Preview" }).click();
  await page.getByRole("heading", { name: "Prices for 2027" }).waitFor();
  // Edited as prices.md in the other project, the text must arrive in the first app's file, which
  // is where read looks.
  await expect.poll(() => read("b/notes.md")).toBe("# Prices for 2027\n");

  // The write card edits its file in place.
  await button("Edit").click();
  await code("Welcome").waitFor();
  // This covers the whole run, so a failure here may stem from an earlier test.
  expect(pageErrors).toEqual([]);
});
