/*
 * Tests how the files of an app are listed, read, opened, edited and searched, and how archives
 * are listed. The requests go through a test window to a host shared by the whole file, while the
 * tests prepare and inspect the real folders, git and database directly. Many checks compare what
 * is on the disk or in the index before and after a request.
 */
import { readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { findApp, updateApp } from "../app-records.ts";
import { ensureDefaultChatProject } from "../default-chat-project.ts";
import { fileVersionOf } from "../files/save-file.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
const { window } = host;

test("an app shows its files, and each of them opens", async () => {
  const { id: appId, folder } = host.add("notes", { "a/b.md": "text" }, { type: "chat" });
  expect(await window.request(appContracts.getApp, appId)).toMatchObject({
    name: "notes",
    files: ["a/b.md"],
    resolvedPath: folder,
  });
  const read = (filePath: string) => window.request(appContracts.readAppFile, { appId, filePath });
  expect(await read("a/b.md")).toBe("text");
  await expect(read("../b.md")).rejects.toThrow("Unsafe path");

  const open = (filePath: string) =>
    window.request(appContracts.openFileExternally, { appId, filePath });
  // The file on the disk is a/b.md. The type check accepts the upper-case extension, and the path
  // reaches the opener as it was requested.
  await open("a/b.MD");
  expect(host.opened).toEqual([join(folder, "a/b.MD")]);
  await expect(open("run.sh")).rejects.toThrow("This file type can't be opened externally");
  await expect(open("../b.md")).rejects.toThrow("Unsafe path");
});

test("no browser opens a drawing whose pictures may tell a site what a model has read", async () => {
  const head = '<svg xmlns="http://www.w3.org/2000/svg">';
  const files = {
    "own.svg": `${head}<script/></svg>`,
    "plain.svg": `${head}<path d="M0 0"/></svg>`,
  };
  const picture = `${head}<image href="https://a.example/maria"/></svg>`;
  // The files separate the two conditions. own.svg holds a script but is not among the known
  // files, plain.svg is known but loads nothing, and only sent.svg is both known and fetches a
  // picture from a site.
  const { id: appId } = host.add("notes", { ...files, "sent.svg": picture }, { type: "chat" });
  const chatId = db.insert(chats).values({ appId }).returning().get().id;
  const knownFiles = { texts: { "plain.svg": "", "sent.svg": "" } };
  // The keys of texts are the paths that count as read by the model in this chat; the empty
  // contents play no part in the expectations.
  db.insert(messages).values({ chatId, role: "assistant", content: "", knownFiles }).run();
  const open = (filePath: string) =>
    window.request(appContracts.openFileExternally, { appId, filePath });
  await open("own.svg");
  await open("plain.svg");
  await expect(open("sent.svg")).rejects.toThrow("Look at its code first");
});

test("an edited file is saved whole and staged, and never outside of the app", async () => {
  const { id: appId, folder, git } = host.add("shop", { "a.sh": "old" }, { withGit: true });
  const path = join(folder, "a.sh");
  const { mode } = statSync(path);
  // Set back to the epoch, so that the year checked below can only come from the save.
  updateApp(appId, { updatedAt: new Date(0) });
  const edit = (filePath: string, content = "new") =>
    window.request(appContracts.editAppFile, { appId, filePath, content });
  await edit("a.sh");
  // Backslashes count as separators: the file lands in src/deep, two folders that the save has to
  // create.
  await edit("src\\deep\\b.ts");
  // The mode is compared as well, since a file that is replaced as a whole could lose its
  // permissions.
  expect([readFileSync(path, "utf8"), statSync(path).mode]).toEqual(["new", mode]);
  expect(findApp(appId)?.updatedAt.getFullYear()).toBeGreaterThan(2000);
  expect(git("diff", "--cached", "--name-only")).toBe("a.sh\nsrc/deep/b.ts");

  // This change goes past the app, so the file is now ahead of the index. The next save has to
  // leave the staged diff as it was, or it would stage work that the user had left unstaged.
  writeFileSync(path, "new\nhalf done");
  const staged = git("diff", "--cached");
  await edit("a.sh", "new\ndone");
  expect(git("diff", "--cached")).toBe(staged);

  // The two ways out are refused differently. Through the link the path looks ordinary, and only
  // where it leads gives it away; the one with ".." is refused for its form.
  symlinkSync(host.folder("outside", { "c.txt": "theirs" }), join(folder, "link"));
  await expect(edit("link/c.txt")).rejects.toThrow("Cannot modify files outside the app");
  await expect(edit("../outside/c.txt")).rejects.toThrow("Unsafe path");
});

test("a save replaces what its writer has seen, or keeps it unless a version does", async () => {
  const { id: appId, folder, git } = host.add("shop", { "a.txt": "first" }, { withGit: true });
  const path = join(folder, "a.txt");
  // Saves and returns the former content if the save has kept it. The warning ends with the folder
  // that holds it; without such a warning place is undefined, and so is the result.
  const save = async (content: string, seen?: string) => {
    const edit = { appId, filePath: "a.txt", content, seen: seen && fileVersionOf(seen) };
    const { warning } = await window.request(appContracts.editAppFile, edit);
    const [, place] = /kept in the folder (.*)$/.exec(warning ?? "") ?? [];
    return place && readFileSync(join(place, "a.txt"), "utf8");
  };
  // No version seen is given, but "first" is in the commit already, so nothing needs to be kept.
  expect(await save("mine")).toBeUndefined();
  // "mine" is in no commit, yet the writer has seen it and replaces it knowingly.
  expect(await save("mine too", "mine")).toBeUndefined();
  writeFileSync(path, "theirs");
  // The file holds "theirs" while the writer claims to have seen "mine too", so the save is
  // refused and the file stays.
  await expect(save("last", "mine too")).rejects.toMatchObject({ kind: "conflict" });
  expect(readFileSync(path, "utf8")).toBe("theirs");
  // Without a version seen the save goes through, and "theirs", which no commit holds, is kept.
  expect(await save("last")).toBe("theirs");
  // Once "last" is committed, the next save can replace it without keeping a copy.
  git("commit", "--all", "--message", "Save");
  expect(await save("later")).toBeUndefined();
});

test("a bank's file is edited in its own encoding", async () => {
  const { id: appId, folder } = host.add("accounts", {}, { type: "chat" });
  const path = join(folder, "bank.csv");
  // In latin1 the umlauts are single bytes, which are not valid UTF-8 here, so the encoding has to
  // be recognised from the content.
  writeFileSync(path, Buffer.from("Empfänger;Betrag\nMüller;-5,00\n", "latin1"));
  const file = { appId, filePath: "bank.csv" };
  const text = await window.request(appContracts.readAppFile, file);
  const content = text.replace("Müller", "Schröder");
  await window.request(appContracts.editAppFile, { ...file, content });
  // Read as latin1, an "ö" saved in UTF-8 would show up as two characters and fail this.
  expect(readFileSync(path, "latin1")).toBe("Empfänger;Betrag\nSchröder;-5,00\n");

  const seen = fileVersionOf(content);
  // The letters ł and ę don't exist in windows-1252, so this save can't keep the encoding. The
  // file turns to UTF-8, and the warning names both letters.
  const foreign = { ...file, seen, content: text.replace("Müller", "Wałęsa") };
  const { warning } = await window.request(appContracts.editAppFile, foreign);
  expect(warning).toMatch(/UTF-8 from now on: windows-1252.* lacks ł, ę\. /);
  const [, place = ""] = /kept in the folder (.*)$/.exec(warning ?? "") ?? [];
  // The kept file still has its old bytes, which is why it is read as latin1.
  expect(readFileSync(join(place, "bank.csv"), "latin1")).toContain("Schröder");
});

test("saving a document runs nothing that a repository in its folder names", async () => {
  const { id: appId, folder } = host.add("papers", { "a.md": "" }, { type: "chat", withGit: true });
  // Git runs this hook after it has written the index, and only if the file is executable. If it
  // ran, the listing below would show a file named "ran".
  writeFileSync(join(folder, ".git/hooks/post-index-change"), "#!/bin/sh\ntouch ran", {
    mode: 0o755,
  });
  await window.request(appContracts.editAppFile, { appId, filePath: "a.md", content: "new" });
  expect(readdirSync(folder).toSorted()).toEqual([".git", "a.md"]);
});

test("a file linked from another project opens and saves there, but not its repository", async () => {
  const source = host.add("library", { "a.ts": "old" }, { withGit: true });
  const { id: appId, folder } = host.add("shop", {});
  // shared leads to the folder of another project of the host, unlike the link above that leads to
  // a folder belonging to none.
  symlinkSync(source.folder, join(folder, "shared"));
  const read = (filePath: string) => window.request(appContracts.readAppFile, { appId, filePath });
  expect(await read("shared/a.ts")).toBe("old");
  await window.request(appContracts.editAppFile, {
    appId,
    filePath: "shared/a.ts",
    content: "new",
  });
  // The change is staged in the repository of the library, where the file really lies.
  expect(source.git("diff", "--cached")).toContain("+new");
  await expect(read("shared/.git/config")).rejects.toThrow("Cannot read files outside the app");
});

test("a chat project gets its folder with its first file", async () => {
  const { id: appId } = ensureDefaultChatProject();
  // A search before the first file finds nothing rather than failing.
  expect(await window.request(appContracts.searchAppFiles, { appId, query: "text" })).toEqual([]);
  await window.request(appContracts.editAppFile, { appId, filePath: "a.md", content: "text" });
  expect(await window.request(appContracts.getApp, appId)).toMatchObject({ files: ["a.md"] });
});

test("an archive lists what it holds, up to a limit", async () => {
  const { id: appId, folder } = host.add("shop", { "a.rar": "no archive" });
  const list = (filePath: string) =>
    window.request(appContracts.listArchiveEntries, { appId, filePath });
  const pack = (name: string, names: string[]) =>
    writeFileSync(
      join(folder, name),
      zipSync(Object.fromEntries(names.map((n) => [n, strToU8(n)]))),
    );

  // The names are packed out of order, to show that the folder comes first and the files follow by
  // name, with the leading slash left in place.
  pack("small.zip", ["b.txt", "/a.txt", "z/"]);
  const { entries, truncated } = await list("small.zip");
  expect(entries.map(({ name, isDirectory }) => [name, isDirectory])).toEqual([
    ["z/", true],
    ["/a.txt", false],
    ["b.txt", false],
  ]);
  expect(truncated).toBe(false);

  // As macOS writes it: the name is in UTF-8, and no flag says so.
  const ofMac = Buffer.from(zipSync({ "Übung.txt": strToU8("a") }));
  // In a zip file each record of the central directory begins with this signature, and its flags
  // are the two bytes at offset 8. Writing 0 clears the flag that marks a name as UTF-8.
  ofMac.writeUInt16LE(0, ofMac.indexOf("PK\u0001\u0002") + 8);
  writeFileSync(join(folder, "mac.zip"), ofMac);
  expect(await list("mac.zip")).toMatchObject({ entries: [{ name: "Übung.txt" }] });

  // One entry more than the limit: 5,000 are listed, and truncated reports that something is left
  // out.
  pack(
    "large.zip",
    Array.from({ length: 5_001 }, (_, index) => `${index}`),
  );
  const large = await list("large.zip");
  expect([large.entries.length, large.truncated]).toEqual([5_000, true]);
  await expect(list("a.rar")).rejects.toThrow("This archive format can't be listed inline");
});
