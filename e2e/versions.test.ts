/*
 * Takes one app through undo, redo, preview, restore, fork, discard, commit and a killed host, and
 * compares what the page says with the Git repository and the files on disk. The tests share that
 * app and build on the state the earlier ones leave, so their order matters. `page` is replaced
 * whenever a chat is opened, and the helpers act on its current value. A turn is recognized by the
 * text "Done: " plus its prompt, which is awaited when it appears and when an undo or restore
 * removes it.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { beforeAll, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { seeBriefly, startJourney } from "./journey.ts";
import { waitUntil } from "./studio.ts";

const service = new ModelService({ chunkSize: 100_000 });
const model = new ScriptedModel(service, serveForTests(service));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: {
    selectedModel: scriptedModelSelection,
    autoApproveChanges: true,
    enableAppBlueprint: false,
  },
}));

const indexFile = "src/pages/Index.tsx";
/**
 * The undo test compares the whole file with this string, so the newline at its end counts too.
 */
const pageWith = (title: string) => `export default () => <h1>${title}</h1>;\n`;

let app: Awaited<ReturnType<typeof journey.studio.seedApp>>;
let page: Page;

/**
 * Without `exact`, Playwright would accept any button whose name contains the text, regardless of
 * case.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const index = () => readFileSync(join(app.folder, indexFile), "utf8");
/**
 * Git prints nothing here while a commit is checked out without a branch, so an empty string means
 * that an old version is in the folder.
 */
const branch = () => app.git("branch", "--show-current");
const previewShows = (name: string) =>
  page.frameLocator("iframe[title^=Preview]").getByRole("heading", { name }).waitFor();

beforeAll(async () => {
  app = await journey.studio.seedApp("Slipway Sauna");
});

async function openNewChat(initialChatMode: "build" | "local-agent"): Promise<void> {
  const { studio } = journey;
  const chatId = await studio.request(chatContracts.createChat, { appId: app.id, initialChatMode });
  page = await studio.open(`/chat?id=${chatId}&appId=${app.id}`);
  await page.getByText("Send a message to get started").waitFor();
}

/**
 * Read from the address at each call, so it follows the page to whichever chat is open.
 */
const chatId = () => Number(new URL(page.url()).searchParams.get("id"));

/**
 * The caller must have queued a reply containing "Done: " and this very prompt, or the wait runs
 * out. Waiting for Undo as well lets the next step start from a finished turn.
 */
async function send(prompt: string): Promise<void> {
  await page.getByRole("textbox", { name: "Message", exact: true }).fill(prompt);
  await page.keyboard.press("Enter");
  await page.getByText(`Done: ${prompt}`).waitFor();
  await button("Undo").waitFor();
}

/**
 * One title serves as prompt, page heading and end mark. retitle("Monday") queues a write of
 * <h1>Monday</h1> that closes with "Done: Monday", then sends "Monday".
 */
async function retitle(title: string): Promise<void> {
  model.reply(
    `${formatResponseTag("write", { path: indexFile }, pageWith(title))}\n\nDone: ${title}`,
  );
  await send(title);
}

/**
 * The branch is read just once, without retries, so the checkpoint's disappearance has to be
 * awaited first.
 */
async function previewEnds(): Promise<void> {
  const checkpoint = join(journey.studio.userData, `state-machines/version-preview-${app.id}.json`);
  await waitUntil("the checkpoint is gone", () => !existsSync(checkpoint));
  expect(branch()).toBe("main");
}

/**
 * Returns with the old version in the folder and the preview still open. The trial click waits
 * until the restore button could be pressed, but doesn't press it.
 */
async function previewVersion(number: number): Promise<void> {
  await page.getByTestId("version-history-button").click();
  await page.getByTestId(`version-row-${number}`).click();
  await waitUntil("the version is checked out", () => branch() === "");
  await button("Restore to this version").click({ trial: true });
}

test("a turn is undone, a version previewed and restored, a chat forked", async () => {
  await openNewChat("build");
  // The seeded app is version 1, so Monday becomes 2, Tuesday 3 and Wednesday 4. Undoing Wednesday
  // therefore reports a return to version 3.
  for (const title of ["Monday", "Tuesday", "Wednesday"]) await retitle(title);
  await button("Undo").click();
  await page.getByText("Done: Wednesday").waitFor({ state: "detached" });
  await previewShows("Tuesday");

  await previewVersion(2);
  expect(index()).toContain("Monday");
  await page.getByText("Reverted all changes back to version 3").waitFor();
  await button("Favorite version 2").click();
  await button("Add note for version 2").click();
  await page.keyboard.type("The calm one");
  await button("Close version pane").click();
  // The button that opens the history closes it until then.
  await button("Close version pane").waitFor({ state: "detached" });
  await previewEnds();

  // A second preview is opened so that the reload happens in the middle of it.
  await previewVersion(2);
  await page.reload();
  // The reloaded window finds the preview that nobody shows.
  await button("Show favorite versions only").click();
  // The note was typed before the pane closed and the window reloaded, so finding it shows that it
  // was stored.
  expect(await page.getByLabel("Note for version 2").inputValue()).toBe("The calm one");
  await page.getByTestId("version-row-2").click();
  await button("Restore to this version").click();
  await page.getByText("Done: Monday").waitFor();
  await page.getByText("Done: Tuesday").waitFor({ state: "detached" });
  expect([branch(), index()]).toEqual(["main", expect.stringContaining("Monday")]);

  await retitle("Thursday");
  // This reply writes no file. That the index is back at Monday afterwards shows that Retry first
  // took back what Thursday had written.
  model.reply("Done: nothing this time");
  await button("Retry").click();
  await page.getByText("Done: nothing this time").waitFor();
  expect(index()).toContain("Monday");
  await retitle("Thursday again");
  const oldChat = page.url();
  // The exact match picks the prompt and passes over the answer "Done: Thursday again".
  await page.getByText("Thursday again", { exact: true }).hover();
  await button("Restore to this point").last().click();
  await button("Restore code & fork chat").click();
  // A fork is a chat of its own, so the address must change before its messages are looked for;
  // the old chat shows "Done: Monday" as well.
  await page.waitForURL((url) => url.href !== oldChat);
  await page.getByText("Done: Monday").waitFor();
  await previewShows("Monday");
});

test("each undo takes back one answer, and what was edited by hand stays", async () => {
  await openNewChat("local-agent");
  const first = index();
  model.reply(
    { tools: { write_file: { file_path: indexFile, content: pageWith("Friday") } } },
    "Done: Friday",
  );
  await send("Friday");
  // Written between two turns, so the undos below pass over a file that no answer has made.
  writeFileSync(join(app.folder, "notes.txt"), "mine");
  // The chat changes mode halfway, so the undos cross from build turns back to an agent turn. The
  // page must show the new mode before the next prompt goes out.
  await journey.studio.request(chatContracts.updateChat, { chatId: chatId(), chatMode: "build" });
  await button("Chat mode: Build").waitFor();
  await retitle("Friday evening");
  model.reply("Done: why");
  await send("why");

  await button("Undo").click();
  await page.getByText("Done: why").waitFor({ state: "detached" });
  // The answer "why" changed no file, so undoing it must leave Friday evening's page as it is.
  expect(index()).toBe(pageWith("Friday evening"));
  await button("Undo").click();
  await page.getByText("Done: Friday evening").waitFor({ state: "detached" });
  expect(index()).toBe(pageWith("Friday"));
  await button("Undo").click();
  // This text is also part of "Done: Friday evening". The wait is meaningful because that answer
  // has already gone.
  await page.getByText("Done: Friday").waitFor({ state: "detached" });
  expect([index(), readFileSync(join(app.folder, "notes.txt"), "utf8")]).toEqual([first, "mine"]);

  await button("Redo").click();
  await page.getByText("Done: Friday").waitFor();
  expect(index()).toBe(pageWith("Friday"));
});

test("an agent's changes wait for Commit or Discard", async () => {
  const write = (title: string) =>
    model.reply(
      { tools: { write_file: { file_path: indexFile, content: pageWith(title) } } },
      `Done: ${title}`,
    );
  await openNewChat("local-agent");
  // Only what the banner tells of is discarded. Before the undo it told of as many files as after the
  // redo, so a new one shows that it is up to date.
  writeFileSync(join(app.folder, "more.txt"), "mine");
  // This test has written one file so far. The other two in the count were there before, which
  // ties it to the test above.
  await page.getByText("You have 3 uncommitted changes").waitFor();
  await button("Review & commit").click();
  await button("Discard all").click();
  await button("Yes, discard all").click();
  await page.getByTestId("uncommitted-files-banner").waitFor({ state: "detached" });

  write("Saturday");
  await send("Saturday");
  await button("Review & commit").click();
  await page.getByLabel("Commit message").fill(" Weekend ");
  const commit = () => page.keyboard.press("Enter");
  await seeBriefly(page, "Changes committed successfully", commit);
  expect([app.git("log", "-1", "--format=%s"), app.git("status", "--short")]).toEqual([
    "Weekend",
    "",
  ]);
});

test("a kill in a preview or a restore is found at the next start", async () => {
  const { studio } = journey;
  const latest = app.git("rev-parse", "main");
  // The number of commits is also the number of the latest version, so with 9 commits this gives
  // 8, the one before it.
  const older = Number(app.git("rev-list", "--count", "main")) - 1;
  // The kill gives the host no chance to tidy up. The new chat at the end also points `page` at
  // the relaunched window, as the old one died with its host.
  const restart = async () => {
    await studio.quit("SIGKILL");
    await studio.launch();
    // The notice about the crash.
    await (await studio.window()).getByRole("button", { name: "OK", exact: true }).click();
    await openNewChat("build");
  };

  await previewVersion(older);
  await restart();
  await page.getByText("still at an earlier version").waitFor();
  // Looked for in the notice alone, since a chat can have a Retry button too.
  await page.locator("[data-sonner-toaster]").getByRole("button", { name: "Retry" }).click();
  await page.getByText("still at an earlier version").waitFor({ state: "detached" });
  await previewEnds();

  // In the middle of a restore: the app is back on its branch, and not yet at the old version.
  const hook = join(app.folder, ".git/hooks/post-checkout");
  // Git runs this hook after a checkout. The script deletes itself before it kills the host, so
  // the checkouts after the restart don't set it off again.
  const script = `#!/bin/sh\nrm "$0" && kill -9 ${studio.host.pid}`;
  await previewVersion(older);
  // Installed only once the preview is open, because the preview's own checkout would trigger it.
  // Git skips hooks that aren't executable, hence the mode.
  writeFileSync(hook, script, { mode: 0o755 });
  // The window dies with the host while the click is under way, so its failure is expected and
  // swallowed.
  await button("Restore to this version")
    .click({ noWaitAfter: true })
    .catch(() => {});
  await waitUntil("the hook has killed the host", () => studio.host.signalCode !== null);
  await restart();

  // Unlike after the first kill, nothing is clicked here: the interrupted restore is cleared up by
  // the start itself, and main still points to the commit it had at the beginning.
  await previewEnds();
  expect([app.git("rev-parse", "main"), app.git("status", "--short")]).toEqual([latest, ""]);
});
