/*
 * Sends the chat project requests through a test window to handlers that are registered once for
 * all tests, and checks the answers and, in many cases, the real files behind them. The tests
 * share the window and a folder picker, whose choice is set before the request that asks for it.
 * Projects come from the temporary helper, from createChatProject or straight from a database row,
 * depending on which way of getting a folder is under test.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { apps, db } from "#host/core/database/index.ts";
import { ensureDefaultWorkspace } from "#host/core/folders.ts";
import { createChatProject } from "../create-chat-project.ts";
import { ensureDefaultChatProject } from "../default-chat-project.ts";
import { fakeFolderPicker, temporaryProjects } from "../test-support/test-projects.ts";
import { registerChatProjectHandlers } from "./chat-project.ts";

const projects = temporaryProjects();
const picker = fakeFolderPicker();
registerChatProjectHandlers(picker.shell);
const window = new TestWindow();
const { listFiles, pickDirectory, setDirectory, readFile, writeFile } = chatProjectContracts;

/**
 * The type decides whether the requests accept the project; without it they answer "Chat project
 * not found", as the last test shows.
 */
const addNotes = (files: Record<string, string> = {}) =>
  projects.add("notes", files, { type: "chat" });
/**
 * Keeps the order of the answer, so that tests can compare the sorting as well as the contents.
 */
const pathsOf = async (projectId: number) =>
  (await window.request(listFiles, projectId)).map(({ path }) => path);

test("a new project gets its folder and explains itself", async () => {
  // The row is inserted directly with an empty path and no directory, so the folder and its
  // README.md must come from the first listing request.
  const row = { name: "Notes", type: "chat" as const, path: "" };
  const projectId = db.insert(apps).values(row).returning().get().id;
  const [readme, ...others] = await window.request(listFiles, projectId);
  expect(readme).toMatchObject({ path: "README.md", type: "file", isMarkdown: true });
  expect(others).toEqual([]);
  const { content } = await window.request(readFile, { projectId, path: "README.md" });
  expect(content).toMatch(/^# Chat project\n/);
});

test("folders stand before files, each with what it holds, and without links", async () => {
  const { id, folder } = addNotes({
    "b.txt": "12",
    "a/c.MD": "",
    "a/d/e": "",
    "node_modules/f": "",
    // While LibreOffice and Word have documents open.
    ".~lock.b.odt#": "",
    "~$c.docx": "",
  });
  // The link leads to a folder with a file in it, so both the link and "link/g" would show up if
  // links were listed or followed.
  symlinkSync(projects.folder("other", { g: "" }), join(folder, "link"));
  const entries = await window.request(listFiles, id);
  // The order holds at each level: within "a", the folder "a/d" and its content precede the file
  // "a/c.MD", although c sorts before d. The packages and both lock files are on the disk but left
  // out.
  expect(entries.map(({ path }) => path)).toEqual(["a", "a/d", "a/d/e", "a/c.MD", "b.txt"]);
  expect(entries[3]).toMatchObject({ name: "c.MD", isMarkdown: true });
  expect(entries[4]).toMatchObject({ size: 2, isMarkdown: false });
});

test("a huge workspace is listed in part", async () => {
  // Pairs of a name from "0" to "4099" and an empty text, which is 100 files more than a listing
  // returns.
  const numbers = Array.from({ length: 4_100 }, (_, number) => [`${number}`, ""]);
  const { id } = addNotes(Object.fromEntries(numbers) as Record<string, string>);
  expect(await pathsOf(id)).toHaveLength(4_000);
  // Nine folders deep. The ninth folder is the last entry of the listing, so the file inside it
  // lies beyond the depth that is searched.
  const deep = "1/2/3/4/5/6/7/8/9";
  const nested = projects.add("deep", { [`${deep}/file`]: "" }, { type: "chat" });
  expect((await pathsOf(nested.id)).at(-1)).toBe(deep);

  // 4,100 photos in a single folder could use up the whole listing. Both documents must still
  // appear, even the one in a folder that sorts after the photos.
  const photos = numbers.map(([name]) => [`2019/photos/${name}`, ""]);
  const documents = { "letter.md": "", "2020/taxes/form.pdf": "" };
  const files = { ...(Object.fromEntries(photos) as Record<string, string>), ...documents };
  const listed = await pathsOf(projects.add("archive", files, { type: "chat" }).id);
  expect(listed).toHaveLength(4_000);
  expect(listed).toEqual(expect.arrayContaining(Object.keys(documents)));
  // The cut doesn't disturb the order: a folder still comes directly before what it holds.
  expect(listed.slice(0, 3)).toEqual(["2019", "2019/photos", "2019/photos/0"]);

  // The remainder by 20 spreads the files evenly: "year 9" gets 9, 29, 49 and so on, 4,100 / 20 =
  // 205 files.
  const years = numbers.map(([name]) => [`year ${Number(name) % 20}/${name}`, ""]);
  const work = projects.add("work", Object.fromEntries(years) as Record<string, string>, {
    type: "chat",
  });
  // A modification time one minute ahead makes this the most recently changed folder. It must then
  // be listed with all its 205 files, although the 20 folders together exceed the limit.
  utimesSync(join(work.folder, "year 9"), new Date(), new Date(Date.now() + 60_000));
  expect((await pathsOf(work.id)).filter((path) => path.startsWith("year 9/"))).toHaveLength(205);
});

test("documents are written and read", async () => {
  const { id: projectId, folder } = addNotes();
  const file = { projectId, path: "plans\\summer.md" };
  const written = { content: "Sun ☀", isMarkdown: true };
  // A first write replaces nothing, so its answer equals that of a read and has no warning.
  expect(await window.request(writeFile, { ...file, content: "Sun ☀" })).toEqual(written);
  expect(await window.request(readFile, file)).toEqual(written);
  // The backslash separates folders on every platform; taken as part of a name, it would leave a
  // single file here instead of the folder "plans".
  expect(readdirSync(folder)).toEqual(["README.md", "plans"]);

  // No version has the former text.
  const { warning } = await window.request(writeFile, { ...file, content: "Rain" });
  // The warning ends with the folder where the overwritten text is kept, and the file has the same
  // relative path below it.
  const [, place = ""] = /kept in the folder (.*)$/.exec(warning ?? "") ?? [];
  expect(readFileSync(join(place, "plans/summer.md"), "utf8")).toBe("Sun ☀");
});

test("a document in another encoding can be read and written back", async () => {
  const { id: projectId, folder } = addNotes();
  // In UTF-16LE the leading mark becomes the bytes FF FE, by which the encoding can be recognised.
  const bytes = Buffer.from("\uFEFFSüß ☀", "utf16le");
  writeFileSync(join(folder, "notes.md"), bytes);
  const file = { projectId, path: "notes.md" };
  const { content } = await window.request(readFile, file);
  expect(content).toBe("Süß ☀");
  await window.request(writeFile, { ...file, content });
  // The mark was not part of the content that was read, so the write has to put it back and keep
  // the encoding of the existing file.
  expect(readFileSync(join(folder, "notes.md"))).toEqual(bytes);
});

test("a new CSV file has the mark by which Excel reads its letters", async () => {
  // An empty file counts as new and gets the mark; one that already has text without a mark must
  // stay without it.
  const { id: projectId, folder } = addNotes({ "new.csv": "", "plain.csv": "1;2" });
  // The second write meets a file that has the mark already, and must neither drop nor double it.
  for (const content of ["Käse;2", "Käse;3"])
    await window.request(writeFile, { projectId, path: "new.csv", content });
  await window.request(writeFile, { projectId, path: "plain.csv", content: "1;3" });
  expect(readFileSync(join(folder, "new.csv"), "utf8")).toBe("\uFEFFKäse;3");
  expect(readFileSync(join(folder, "plain.csv"), "utf8")).toBe("1;3");
});

// Steps upward are refused by their form, not by where they end: "a\..\b" would resolve to the
// existing file "b" and is still invalid.
test.each([
  ["missing", "File not found"],
  ["a", "Not a file"],
  ["../notes/b", "Invalid file path"],
  ["a\\..\\b", "Invalid file path"],
  ["/etc/hostname", "Invalid file path"],
  ["b\0", "Invalid file path"],
])("reading %j is refused", async (path, message) => {
  const { id: projectId } = addNotes({ "a/x": "", b: "" });
  await expect(window.request(readFile, { projectId, path })).rejects.toThrow(message);
});

test("a link leads to a file of another project, and nowhere else", async () => {
  const { id: projectId, folder } = addNotes();
  // Added without the chat type, so a link may also lead into an ordinary app.
  const other = projects.add("other", { "plan.md": "old" });
  // This folder belongs to no project, which is what makes the second link forbidden.
  const outside = projects.folder("home", { ".bashrc": "export A=1" });
  symlinkSync(join(other.folder, "plan.md"), join(folder, "plan.md"));
  symlinkSync(join(outside, ".bashrc"), join(folder, "notes.md"));
  const write = (path: string) => window.request(writeFile, { projectId, path, content: "new" });
  await write("plan.md");
  expect(readFileSync(join(other.folder, "plan.md"), "utf8")).toBe("new");
  await expect(write("notes.md")).rejects.toThrow("outside the app");
  await expect(window.request(readFile, { projectId, path: "notes.md" })).rejects.toThrow(
    "outside",
  );
  // The refusal has to come before the write, so the target still has its former text.
  expect(readFileSync(join(outside, ".bashrc"), "utf8")).toBe("export A=1");
});

test("files are read and written up to 512 KiB", async () => {
  // 512 * 1024 bytes. The letter x takes one byte in UTF-8, so here the length of the text is also
  // the size of the file.
  const limit = 524_288;
  const { id: projectId } = addNotes({ fits: "x".repeat(limit), large: "x".repeat(limit + 1) });
  const read = (path: string) => window.request(readFile, { projectId, path });
  const write = (content: string) => window.request(writeFile, { projectId, path: "new", content });
  const { content } = await read("fits");
  await write(content);
  await expect(read("large")).rejects.toThrow("This file is too large to preview");
  await expect(write(`${content}x`)).rejects.toThrow("This file is too large to save");
  // The refused write of one byte more has left the file as the write before it made it.
  expect((await read("new")).content).toHaveLength(limit);
});

test("a failed save says so in words", async () => {
  const { id: projectId } = addNotes({ "a/x": "", b: "" });
  const write = (path: string) => window.request(writeFile, { projectId, path, content: "" });
  await expect(write("a")).rejects.toThrow("Cannot write to a folder");
  // "b" is a file, so nothing can be created below it. The answer is a general message with a
  // kind, not the error of the file system.
  const below = write("b/c");
  await expect(below).rejects.toMatchObject({
    message: "Could not save the file",
    kind: "conflict",
  });
});

test("the user chooses another folder, and returns to the project's own", async () => {
  const { id: projectId } = addNotes({ old: "" });
  picker.choice = projects.folder("documents", { new: "" });
  // Picking only answers the path; the project changes with the setDirectory request that follows.
  const { path: directory } = await window.request(pickDirectory, undefined);
  await window.request(setDirectory, { projectId, directory });
  // The project shows what the chosen folder holds, and "old" has not been moved there.
  expect(await pathsOf(projectId)).toEqual(["new"]);
  for (const [wrong, message] of [
    ["documents", "Directory path must be absolute"],
    [join(directory!, "new"), "Selected path is not a directory"],
  ] as const) {
    // A wrong directory is refused before it is stored, so the project keeps the folder chosen
    // above.
    const request = window.request(setDirectory, { projectId, directory: wrong });
    await expect(request).rejects.toThrow(message);
  }
  // Such as one on a drive that is not connected.
  renameSync(directory!, `${directory}-away`);
  // A chosen folder that is gone is reported instead of created anew, for reading and writing
  // alike. Otherwise new documents would end up apart from the user's files.
  await expect(pathsOf(projectId)).rejects.toThrow("folder is missing");
  const written = window.request(writeFile, { projectId, path: "a.md", content: "" });
  await expect(written).rejects.toThrow("folder is missing");
  // Null gives up the chosen folder, so the project works again although that folder is still
  // missing.
  await window.request(setDirectory, { projectId, directory: null });
  expect(await pathsOf(projectId)).toEqual(["README.md"]);
});

test("a project whose own folder the user has renamed goes on in no other one, and keeps its place", async () => {
  const projectId = createChatProject("Contracts");
  const { directory } = db.select().from(apps).where(eq(apps.id, projectId)).get()!;
  await window.request(writeFile, { projectId, path: "rent.md", content: "500" });
  renameSync(directory!, `${directory}-2027`);
  await expect(pathsOf(projectId)).rejects.toThrow(`folder is missing: ${directory}`);
  // The second project has the same name but must not take the folder name that is now free, or
  // the renaming back further down would collide with it.
  expect(await pathsOf(createChatProject("Contracts"))).toEqual(["README.md"]);
  // As an earlier version has left it.
  const other = join(directory!, `../workspace-${projectId}`);
  mkdirSync(other);
  writeFileSync(join(other, "new.md"), "");
  // While the recorded folder is missing, an existing sibling named after the project's id is used
  // in its place.
  expect(await pathsOf(projectId)).toContain("new.md");
  renameSync(`${directory}-2027`, directory!);
  // The recorded folder takes precedence again as soon as it is back, even though the sibling
  // still exists.
  expect(await pathsOf(projectId)).toContain("rent.md");
});

test("chats without a project go on in the same folder after the user has deleted it", async () => {
  const { id, directory } = ensureDefaultChatProject();
  rmSync(directory!, { recursive: true });
  // Unlike the missing folders in the tests above, this one is made again by the write, at the
  // same path.
  await window.request(writeFile, { projectId: id, path: "guests.md", content: "Karma" });
  expect(ensureDefaultWorkspace()).toBe(directory);
  expect(await pathsOf(id)).toContain("guests.md");
});

test("apps are no chat projects", async () => {
  const app = projects.add("shop");
  const request = window.request(writeFile, { projectId: app.id, path: "a", content: "" });
  await expect(request).rejects.toMatchObject({
    message: "Chat project not found",
    kind: "not_found",
  });
  // The request is refused before anything is written to the app's folder.
  expect(existsSync(join(app.folder, "a"))).toBe(false);
});
