/*
 * Tries reading, writing, changing and removing project entries on real files, links and devices.
 * Each test gets a fresh project and a second folder outside it, whose one file reads "precious":
 * that text must never be read through the project, and the file must stay as it is. Other tests
 * let another program interfere, by saving the same file, by swapping a folder for a link, or as a
 * Vite server or a watcher that has to notice each write.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  watch,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { createServer } from "vite";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { errorMessage } from "#bridge/shared/errors.ts";
import {
  changeProjectFile,
  locateEntry,
  readProjectFile,
  readProjectText,
  readProjectTextSync,
  removeProjectEntry,
  writeProjectFile,
  writeProjectFileSync,
} from "./project-folder.ts";

let project: string;
let outside: string;
beforeEach(() => {
  // The system's temporary folder may itself lie behind a link, as on macOS, so both paths are
  // resolved first.
  project = realpathSync(mkdtempSync(join(tmpdir(), "project-")));
  outside = realpathSync(mkdtempSync(join(tmpdir(), "outside-")));
  writeFileSync(join(outside, "file"), "precious");
});
afterEach(() => {
  for (const folder of [project, outside]) rmSync(folder, { recursive: true });
});

/**
 * A relative target counts from the project, where the link lies, and need not exist yet.
 */
const link = (name: string, target: string) => symlinkSync(target, join(project, name));

// Each row puts something named `entry` into the project that a plain read would wait for, never
// finish, fail on, or take from outside.
test.for<[what: string, make: () => void]>([
  ["a pipe", () => execFileSync("mkfifo", [join(project, "entry")])],
  ["a device that never answers", () => link("entry", "/dev/ptmx")],
  ["an endless device", () => link("entry", "/dev/zero")],
  ["a folder", () => mkdirSync(join(project, "entry"))],
  ["a file outside", () => link("entry", join(outside, "file"))],
  [
    "an enormous file",
    () => {
      writeFileSync(join(project, "entry"), "");
      // Lengthens the empty file to 3,000,000,000 bytes without writing any data.
      truncateSync(join(project, "entry"), 3e9);
    },
  ],
])("refuses to read %s", async ([, make]) => {
  make();
  await expect(readProjectFile(project, "entry")).rejects.toThrow();
  expect(() => readProjectTextSync(project, "entry")).toThrow();
});

test("what another program saves while a file is being changed is not lost", async () => {
  const file = join(project, "list.txt");
  const addLine = async (line: string, saveMeanwhile: () => void) => {
    // The save is taken out of the array when it is used, so it disturbs the first attempt only,
    // and a repeated callback finds none.
    const saves = [saveMeanwhile];
    await changeProjectFile(project, "list.txt", async (options) => {
      const text = (await readProjectText(project, "list.txt")) ?? "";
      saves.pop()?.();
      await writeProjectFile(project, "list.txt", `${text}${line}\n`, options);
    });
  };
  await addLine("ours", () => writeFileSync(file, "mine\n"));
  // The callback has read "mine" and "ours" when the longer text is saved. Written from that first
  // reading, the file would lack the line "new", so the expected text needs a second run.
  await addLine("next", () => writeFileSync(file, "new\nmine\nours\n"));
  expect(readFileSync(file, "utf8")).toBe("new\nmine\nours\nnext\n");
  expect(readdirSync(project)).toEqual(["list.txt"]);

  // Here the file grows in each attempt before the write, so no repetition can succeed and the
  // change has to give up.
  const always = changeProjectFile(project, "list.txt", async (options) => {
    writeFileSync(file, `${readFileSync(file, "utf8")}more\n`);
    await writeProjectFile(project, "list.txt", "", options);
  });
  await expect(always).rejects.toThrow("Another program is saving list.txt. Please try again.");
});

test("returns null for what is missing", async () => {
  expect(await readProjectText(project, "folder/file")).toBeNull();
  expect(readProjectTextSync(project, "folder/file")).toBeNull();
});

test("writes and removes through links inside the project, and through none that lead out", async () => {
  link("inside", "folder");
  mkdirSync(join(project, "folder"));
  // The result names the real place, with the link resolved, and the missing folder `new` is
  // created on the way.
  expect(await writeProjectFile(project, "inside/new/file", "text")).toMatchObject({
    relativePath: "folder/new/file",
  });
  expect(await readProjectText(project, "inside/new/file")).toBe("text");
  await expect(
    writeProjectFile(project, "folder/new/file", "", { onlyNew: true }),
  ).rejects.toMatchObject({ code: "EEXIST" });

  link("out", outside);
  link("linked-file", join(outside, "file"));
  await expect(writeProjectFile(project, "out/file", "")).rejects.toThrow("outside the app");
  await expect(writeProjectFile(project, "linked-file", "")).rejects.toThrow("outside the app");
  expect(() => writeProjectFileSync(project, "out/file", "")).toThrow("Cannot follow the link");
  await expect(removeProjectEntry(project, "out/file")).rejects.toThrow("outside the app");
  // Removing a link leaves its target alone, so this is allowed even where it leads out. Only a
  // path that goes on through the link is refused.
  await removeProjectEntry(project, "linked-file");
  await removeProjectEntry(project, "out");
  expect(readdirSync(project)).toEqual(["folder", "inside"]);
  expect(readFileSync(join(outside, "file"), "utf8")).toBe("precious");
});

// The program of an app in a container can do this to the host, which is outside of the container.
test.runIf(process.platform === "linux")(
  "is not led out by a folder that keeps turning into a link",
  async () => {
    // `folder` is in turn a link that leads out, missing, and a real folder. The `catch` is inside
    // the endless loop, so a step that fails because of a concurrent write only begins the next
    // round.
    const swap = `const fs = require("fs"), [, folder, outside] = process.argv;
      fs.mkdirSync("real"); fs.writeFileSync("real/file", "inside");
      for (;;) try {
        fs.rmSync("folder", { recursive: true, force: true }); fs.symlinkSync(outside, "folder");
        fs.unlinkSync("folder"); fs.renameSync("real", "folder"); fs.renameSync("folder", "real");
      } catch {}`;
    const program = spawn(process.execPath, ["-e", swap, project, outside], { cwd: project });
    try {
      await expect.poll(() => existsSync(join(project, "real/file"))).toBe(true);
      const read = new Set<string | null>();
      // Single calls may fail, as the folder is missing or a link part of the time. What counts is
      // checked after the loop: nothing read from outside, and nothing added or removed there.
      for (let round = 0; round < 150; round++) {
        await readProjectText(project, "folder/file").then(
          (text) => read.add(text),
          () => {},
        );
        await writeProjectFile(project, `folder/${round}`, "", { flushNew: false }).catch(() => {});
        await removeProjectEntry(project, "folder/file").catch(() => {});
      }
      expect(read).not.toContain("precious");
      expect(readdirSync(outside)).toEqual(["file"]);
    } finally {
      // Listens before the kill so as not to miss the event, and waits for it so that the program
      // no longer changes the folder while it is being removed.
      const ended = new Promise((resolve) => program.once("close", resolve));
      program.kill("SIGKILL");
      await ended;
    }
  },
);

const throughLink = "Cannot modify through symlink: ";
const elsewhere = "Cannot modify files outside the app: ";

// Each row gives a path, the outcome when a link at its end is followed, and the outcome when the
// link itself is meant. So `inner/` leads to `src` or stays `inner`, while `outer/new/x` fails
// both ways, because its link is not at the end.
test.each([
  ["src/new/deep.txt", "src/new/deep.txt", "src/new/deep.txt"],
  ["inner/a.ts", "src/a.ts", "src/a.ts"],
  ["inner/", "src", "inner"],
  ["outer", `${elsewhere}outer`, "outer"],
  ["outer/new/x", `${elsewhere}outer/new/x`, `${elsewhere}outer/new/x`],
  ["dangling", `${throughLink}dangling`, "dangling"],
  ["dangling/x", `${throughLink}dangling/x`, `${throughLink}dangling/x`],
  [
    "src/..",
    "Cannot modify the app root: src/..",
    'Refusing to delete project root for path: "src/.."',
  ],
])("a change to %s lands where it may, or nowhere", async (path, followed, itself) => {
  mkdirSync(join(project, "src"));
  writeFileSync(join(project, "src/a.ts"), "");
  link("inner", "src");
  link("outer", outside);
  link("dangling", "nowhere");
  const locate = (followFinalSymlink: boolean) =>
    locateEntry(project, path, { followFinalSymlink }).then(
      ({ relativePath }) => relativePath,
      errorMessage,
    );
  expect(await locate(true)).toBe(followed);
  expect(await locate(false)).toBe(itself);
});

test("a development server serves the last of several quick edits", async () => {
  const write = (text: string) => writeProjectFile(project, "a.js", `export default "${text}";`);
  await write("");
  const server = { middlewareMode: true, ws: false } as const;
  const vite = await createServer({ root: project, configFile: false, logLevel: "silent", server });
  onTestFinished(() => vite.close());
  const served = async () => (await vite.transformRequest("/a.js"))!.code;
  await served();
  // Vite begins to follow the file at some time.
  await expect.poll(() => write("followed").then(served)).toContain("followed");

  for (const text of ["one", "two", "three"]) {
    await write(`half of ${text}`);
    // At once, as a page that was told of the change.
    while (!(await served()).includes(`half of ${text}`)) await setImmediate();
    // Follows as soon as the half text has been served. If Vite missed this second change, it
    // would go on serving the half text.
    await write(text);
    // The quotes matter: `"half of one"` contains `one`, but not `"one"`.
    await expect.poll(served).toContain(`"${text}"`);
  }
});

test("a development server that begins to watch a new folder late hears of the file in it", async () => {
  const writing = writeProjectFile(project, "public/images/tea.jpg", "tea");
  const folder = join(project, "public/images");
  // The file shows up before the write has ended. The watcher starts only then, so it can hear
  // only of what the writer still does afterwards.
  while (!existsSync(join(folder, "tea.jpg"))) await setImmediate();
  const watcher = watch(folder);
  onTestFinished(() => watcher.close());
  // Registered before the write is awaited, since the event may come first. It resolves to the
  // event's arguments, among them the file name.
  const heard = once(watcher, "change");
  await writing;
  expect(await heard).toContain("tea.jpg");
});
