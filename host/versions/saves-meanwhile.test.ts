/*
 * Checks that files saved while the host commits, restores, undoes or writes an answer are not
 * lost. The first two tests save through the app's own editor request and rely on overlapping
 * timing. The others let another program save at an exact moment, by hooking into the step that
 * puts a new text in the place of the old one, and then check that both changes are in the file.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, type Mock, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { whenReleased } from "#host/base/rename.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { type ModelReply, scriptModel } from "#testing/scripted-model.ts";
import { commit, openPreview } from "./test-support/test-preview.ts";

// The spy keeps the real functions, so the tests without a hook replace files as usual.
vi.mock("#host/base/rename.ts", { spy: true });

const model = scriptModel();
const host = startTestHost();

const manyFiles = (text: string) =>
  Object.fromEntries(Array.from({ length: 100 }, (_, n) => [`src/${n}.txt`, text]));

function openApp() {
  const app = host.addApp(manyFiles("first"));
  return {
    app,
    save: (filePath: string, content: string) =>
      host.window.request(appContracts.editAppFile, { appId: app.id, filePath, content }),
    read: (path: string) => readFileSync(join(app.folder, path), "utf8"),
  };
}

test("a commit holds whole files, and each save meanwhile succeeds", async () => {
  const { app, save, read } = openApp();
  const names = Array.from({ length: 20 }, (_, n) => `${n}.txt`);
  // Not awaited here, so the twenty saves are under way while the commits below are made.
  const saves = names.map((name) => save(name, name));
  for (let round = 0; round < 3; round++) {
    // Gives each round something to commit, even if no save has reached the disk since the last
    // one.
    app.write({ "outside.txt": String(round) });
    await host.window.request(gitContracts.commitChanges, { appId: app.id, message: "Save" });
  }
  await Promise.all(saves);
  expect(names.map(read)).toEqual(names);
  // Looks through the file names in all commits: a temporary file of a save in progress must not
  // get into one.
  expect(app.git("log", "--all", "--name-only", "--format=")).not.toContain(".tmp");
});

test("a save during a restore is in the version before it, or beside the restored one", async () => {
  const { app, save, read } = openApp();
  const preview = await openPreview(host.window, app.id);
  const first = app.git("rev-parse", "HEAD");
  for (let round = 0; round < 4; round++) {
    // The first version has no mine.txt, so restoring it removes the file, and the save then
    // changes a file that is about to go.
    commit(app, { ...manyFiles(`later ${round}`), "mine.txt": "old" });
    const restore = preview.run({ type: "RESTORE", versionId: first });
    // Waits 0, 60, 120 and 180 ms, so that the save meets the restore at different stages.
    await delay(round * 60);
    await save("mine.txt", `round ${round}`);
    // It names a file that the user had saved before, and that went back as well.
    expect(["success", "warning"]).toContain((await restore).kind);
    const isOnDisk = existsSync(join(app.folder, "mine.txt"));
    // If the file is on the disk, the save came after the restore had removed it. If not, it has
    // to be in the commit before the restored one. In both cases with the text of this round, not
    // "old".
    expect(isOnDisk ? read("mine.txt") : app.git("show", "HEAD^:mine.txt")).toBe(`round ${round}`);
    // Wherever the save ended up, the restored version has to equal the first one exactly.
    expect(app.git("diff", "--stat", first, "HEAD")).toBe("");
    // Removes a mine.txt that was left beside the restored version, so the next round starts from
    // a clean folder.
    app.git("reset", "--hard", "--quiet");
    app.git("clean", "-fdq");
  }
});

const lines = (...some: string[]) => some.map((line) => `${line}\n`).join("");
const text = lines("one", "two", "three", "four", "five");
const [search, replace] = ["five", "FIVE"];

/** Saves once a new text is on the disk, and is about to take the place of the old one; and once it has done so. */
function saveBeforeWrite(app: TestApp, save: Mock<() => void>, saveAfter?: () => void): void {
  const isWritten = () => readdirSync(app.folder).some((name) => name.endsWith(".tmp"));
  const isThere = () => readFileSync(join(app.folder, "a.md"), "utf8").includes(replace);
  // Wraps each attempt at replacing a file. The first save happens when a .tmp file exists but the
  // attempt hasn't run, which is the last moment at which another program's text could be
  // overwritten.
  vi.mocked(whenReleased).mockImplementation(async (attempt) => {
    if (save.mock.calls.length === 0 && isWritten()) save();
    // Taken before the attempt, so that the later check finds the one attempt that brought the new
    // text in, and not those that follow.
    const wasThere = isThere();
    const end = await attempt();
    if (!wasThere && isThere()) saveAfter?.();
    return end;
  });
  // The hook refers to the app of this test and must not run in the next one.
  onTestFinished(() => void vi.mocked(whenReleased).mockReset());
}

// The same change of "five" to "FIVE", as a whole file and as an edit, in both chat modes: as tags
// in the reply for one, as tool calls for the other. Reading the file comes before writing it
// whole.
test.each<[what: string, mode: "build" | "local-agent", replies: ModelReply[]]>([
  [
    "writes a file",
    "build",
    [`<velkrin-studio-write path="a.md">\n${text.replace(search, replace)}</velkrin-studio-write>`],
  ],
  [
    "edits a file",
    "build",
    [
      `<velkrin-studio-search-replace path="a.md">\n<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE\n</velkrin-studio-search-replace>`,
    ],
  ],
  [
    "writes a file",
    "local-agent",
    [
      { tools: { read_file: { file_path: "a.md" } } },
      { tools: { write_file: { file_path: "a.md", content: text.replace(search, replace) } } },
      "Done.",
    ],
  ],
  [
    "edits a file",
    "local-agent",
    [{ tools: { search_replace: { file_path: "a.md", search, replace } } }, "Done."],
  ],
])(
  "an undo leaves what another program saves while an answer %s (%s)",
  async (_, mode, replies) => {
    writeSettings({ autoApproveChanges: true });
    const app = host.addApp({ "a.md": text });
    const read = () => readFileSync(join(app.folder, "a.md"), "utf8");
    const chat = await TestChat.open(host.window, host.addChat(app.id));
    const preview = await openPreview(host.window, app.id);
    model.reply(...replies);
    // Writes the whole original text with another first line, so it still has "five". The answer's
    // change has to be merged into it, not put over it.
    const save = vi.fn(() => app.write({ "a.md": text.replace("one", "mine") }));
    saveBeforeWrite(app, save);
    await chat.send("Change it", { requestedChatMode: mode });
    expect(save).toHaveBeenCalledOnce();
    expect(read()).toBe(lines("mine", "two", "three", "four", "FIVE"));
    const messageId = (await chat.load()).messages.at(-1)!.id;
    // Only the change of the answer is taken back: "FIVE" becomes "five" again, while "mine"
    // stays.
    await preview.run({ type: "UNDO", messageId, chatId: chat.id, overwrite: false });
    expect(read()).toBe(lines("mine", "two", "three", "four", "five"));
  },
);

test("a save by another program during an undo is merged, and stays after a redo", async () => {
  writeSettings({ autoApproveChanges: true });
  const app = host.addApp({ "a.md": text });
  const read = () => readFileSync(join(app.folder, "a.md"), "utf8");
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  const preview = await openPreview(host.window, app.id);
  model.reply({ tools: { search_replace: { file_path: "a.md", search, replace } } }, "Done.");
  await chat.send("Change it", { requestedChatMode: "local-agent" });

  // Reads the file at the time of the save, when it still has the "FIVE" that the undo is about to
  // remove.
  const save = vi.fn(() => app.write({ "a.md": read().replace("one", "mine") }));
  // Set up after the answer is finished, or the save would already happen while the answer is
  // written.
  saveBeforeWrite(app, save);
  const messageId = (await chat.load()).messages.at(-1)!.id;
  const turn = { chatId: chat.id, overwrite: false };
  // The merge succeeds without anything to tell the user.
  expect(await preview.run({ type: "UNDO", messageId, ...turn })).toMatchObject({
    notification: null,
  });
  expect(save).toHaveBeenCalledOnce();
  expect(read()).toBe(lines("mine", "two", "three", "four", "five"));
  // The redo brings back "FIVE" on top of the other program's line, not the text as it was before
  // the undo.
  await preview.run({ type: "REDO", ...turn });
  expect(read()).toBe(lines("mine", "two", "three", "four", "FIVE"));
});
