/*
 * Tests the file manager's requests on temporary projects, some of them with a git repository.
 * Each request goes through a test window, and the outcome is read from the disk, from git and
 * from the results per entry. The main rules are that changes are staged, that one failed entry
 * leaves the others alone, that overwritten files are kept in a folder named by the warning, and
 * that links never lead a change out of the project.
 */
import { existsSync, readFileSync, readdirSync, symlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, test } from "vitest";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerFileManagerHandlers } from "./file-manager.ts";

const projects = temporaryProjects();
registerFileManagerHandlers({
  tellRunningApp: () => {},
  newFileContent: async () => "",
});
const window = new TestWindow();
const { importExternalFiles, createFile, createFolder, deletePaths, copyPaths, movePaths } =
  fileManagerContracts;

const textIn = (folder: string) => (path: string) => readFileSync(join(folder, path), "utf8");

/** The files in the folders that a warning names. */
function listKept(warning = ""): Record<string, string> {
  // The warning ends with one or more folders, joined by " and ". Each file in them is listed by
  // its path within its folder, together with its text.
  const [, places = ""] = /kept in the folder (.*)$/.exec(warning) ?? [];
  const found = places.split(" and ").flatMap((place) =>
    readdirSync(place, { recursive: true, withFileTypes: true }).flatMap((entry) => {
      const path = join(entry.parentPath, entry.name);
      // Folders add nothing themselves, as the recursive listing brings their files anyway.
      return entry.isFile() ? [[relative(place, path), readFileSync(path, "utf8")]] : [];
    }),
  );
  return Object.fromEntries(found);
}

test("every change of a project with a repository is staged", async () => {
  const {
    id: appId,
    folder,
    git,
  } = projects.add("shop", { "a.txt": "a", "b.txt": "b", "c/d.txt": "d" }, { withGit: true });
  const photo = join(projects.folder("downloads", { "photo.png": "pixels" }), "photo.png");
  // For a new file the backslash separates folders: git lists it as src/new.ts below.
  await window.request(createFile, { appId, path: "src\\new.ts" });
  await window.request(createFolder, { appId, path: "empty" });
  await window.request(deletePaths, { appId, paths: ["a.txt"] });
  await window.request(copyPaths, { appId, entries: [{ from: "c", to: "copy" }] });
  await window.request(movePaths, { appId, entries: [{ from: "b.txt", to: "deep/b.txt" }] });
  const entry = { sourcePath: photo, destPath: "public/photo.png" };
  const imported = await window.request(importExternalFiles, { appId, entries: [entry] });

  expect(imported.results).toEqual([{ ...entry, ok: true }]);
  // The move shows up as one rename, R100, because both its old and its new path are staged and
  // the content is the same.
  expect(git("diff", "--cached", "--name-status").split("\n")).toEqual([
    "D\ta.txt",
    "A\tcopy/d.txt",
    "R100\tb.txt\tdeep/b.txt",
    "A\tpublic/photo.png",
    "A\tsrc/new.ts",
  ]);
  // Git does not record empty folders, so this one can only be checked on the disk.
  expect(readdirSync(join(folder, "empty"))).toEqual([]);
  // In this output "??" marks a file that git does not track.
  expect(git("status", "--porcelain", "--untracked-files=all")).not.toContain("??");
});

test("the files of a repository that is imported or copied belong to the versions", async () => {
  const { id: appId, git } = projects.add("shop", { "a.txt": "a" }, { withGit: true });
  // Has a repository of its own. If that came along, git would record lib as a single link to a
  // commit instead of its files.
  const library = projects.add("library", { "src/b.ts": "b" }, { withGit: true }).folder;
  const entries = [{ sourcePath: library, destPath: "lib" }];
  await window.request(importExternalFiles, { appId, entries });
  // The second time, over what is there.
  const again = entries.map((entry) => ({ ...entry, overwrite: true }));
  expect(await window.request(importExternalFiles, { appId, entries: again })).toMatchObject({
    results: [{ ok: true }],
  });
  expect(git("ls-files").split("\n")).toEqual(["a.txt", "lib/src/b.ts"]);
});

// Shows its faults on a disk that ignores case, as on macOS and Windows.
test("a new spelling of a name reaches the disk and git", async () => {
  const files = { "index.tsx": "i", "lib/a.ts": "a" };
  const { id: appId, folder, git } = projects.add("shop", files, { withGit: true });
  // Where case is ignored, both names of an entry lead to the same file, so the target seems to
  // exist already and staging the old name could bring the old spelling back.
  const entries = [
    { from: "index.tsx", to: "Index.tsx" },
    { from: "lib", to: "Lib" },
  ];
  const { results } = await window.request(movePaths, { appId, entries });
  expect(results).toEqual(entries.map(({ to }) => ({ path: to, ok: true })));
  expect(readdirSync(folder)).toEqual(expect.arrayContaining(["Index.tsx", "Lib"]));
  expect(git("ls-files").split("\n")).toEqual(["Index.tsx", "Lib/a.ts"]);
});

test("a file is deleted whose name looks like a path, and not the one at that path", async () => {
  // Where a backslash may be part of a name, these are two files: one in the folder notes, and one
  // at the top whose name contains the backslash.
  const files = { "notes/plan.md": "mine", "notes\\plan.md": "unpacked" };
  const { id: appId, folder, git } = projects.add("shop", files, { withGit: true });
  await window.request(deletePaths, { appId, paths: ["notes\\plan.md"] });
  expect(textIn(folder)("notes/plan.md")).toBe("mine");
  // Even with quotePath off, git puts a name with a backslash in quotes and doubles the backslash.
  expect(git("-c", "core.quotePath=false", "diff", "--cached", "--name-only")).toBe(
    String.raw`"notes\\plan.md"`,
  );
});

test("one entry that fails does not stop the others", async () => {
  const { id: appId, folder } = projects.add(
    "notes",
    { "a.md": "a", "b.md": "b" },
    { type: "chat" },
  );
  const { results } = await window.request(deletePaths, {
    appId,
    paths: ["a.md", ".", "../notes", "missing.md", "b.md"],
  });
  // The project root and the path that leads out are refused. A missing file counts as deleted,
  // and b.md is still reached after the failures.
  expect(results.map(({ ok }) => ok)).toEqual([true, false, false, true, true]);
  expect(results[1]?.error).toContain("Refusing to delete project root");
  expect(readdirSync(folder)).toEqual([]);
});

test("a file that exists is never emptied by creating it again", async () => {
  const { id: appId, folder } = projects.add("shop", { "a.txt": "precious" });
  // Creating must fail here, since writing the empty content would wipe out the text.
  await expect(window.request(createFile, { appId, path: "a.txt" })).rejects.toThrow();
  expect(textIn(folder)("a.txt")).toBe("precious");
  await expect(window.request(createFile, { appId: 99, path: "a.txt" })).rejects.toMatchObject({
    message: "App not found",
    kind: "not_found",
  });
});

test("copying over a folder adds what it lacks, and replaces files only when told to", async () => {
  const { id: appId, folder } = projects.add("shop", {
    "from/both.txt": "new",
    "from/sub/only.txt": "new",
    "to/both.txt": "old",
    "to/rest.txt": "old",
  });
  const read = textIn(join(folder, "to"));
  const copy = (overwrite: boolean) =>
    window.request(copyPaths, { appId, entries: [{ from: "from", to: "to", overwrite }] });
  expect(await copy(false)).toEqual({ results: [{ path: "to", ok: true }] });
  // Without overwrite, both.txt keeps its old text and only the missing sub/only.txt is added.
  expect(["both.txt", "sub/only.txt", "rest.txt"].map(read)).toEqual(["old", "new", "old"]);
  const { warning } = await copy(true);
  expect(["both.txt", "sub/only.txt", "rest.txt"].map(read)).toEqual(["new", "new", "old"]);
  // The second copy also replaces sub/only.txt, which the first one had put there, so its text is
  // kept too. Nothing replaces rest.txt, so it is not in the list.
  expect(listKept(warning)).toEqual({ "to/both.txt": "old", "to/sub/only.txt": "new" });
});

// Moving a/a to a would replace the very folder that holds the source, and moving a to a/b/a would
// put it inside itself. In the rows with a missing source overwrite is true, and still the
// existing c and file must not be cleared away first.
test.each([
  { from: "a/b", to: "c", overwrite: false, error: "Destination already exists: c" },
  { from: "a/a", to: "a", overwrite: true, error: "into or over itself" },
  { from: "a", to: "a/b/a", overwrite: false, error: "into or over itself" },
  { from: "a", to: "a", overwrite: true, error: "into or over itself" },
  { from: "missing", to: "c", overwrite: true, error: "ENOENT" },
  { from: "missing", to: "file", overwrite: true, error: "ENOENT" },
  { from: "c", to: "../c", overwrite: false, error: "Unsafe path" },
])("moving $from to $to is refused and changes nothing", async ({ error, ...entry }) => {
  const files = { "a/a/x": "1", "a/b/x": "2", "c/x": "3", file: "4" };
  const { id: appId, folder } = projects.add("shop", files);
  const { results } = await window.request(movePaths, { appId, entries: [entry] });
  expect(results).toMatchObject([{ path: entry.to, ok: false }]);
  expect(results[0]?.error).toContain(error);
  // Reads every file at its old place, so a refused move must not have taken anything along
  // halfway.
  expect(Object.keys(files).map(textIn(folder))).toEqual(Object.values(files));
  expect(readdirSync(folder)).toEqual(["a", "c", "file"]);
});

test("copying one file onto another fails instead of copying nothing", async () => {
  const { id: appId } = projects.add("shop", { "a.txt": "new", "b.txt": "old" });
  const { results } = await window.request(copyPaths, {
    appId,
    entries: [{ from: "a.txt", to: "b.txt" }],
  });
  // Within a folder, existing files are skipped without an error. For a single file that would
  // report success though nothing was copied.
  expect(results).toEqual([
    { path: "b.txt", ok: false, error: "Destination already exists: b.txt" },
  ]);
});

test("what a move overwrites is replaced whole", async () => {
  const files = { "a/new": "1", "b/old": "2", "c/x": "3", file: "4", other: "5" };
  const { id: appId, folder } = projects.add("shop", files);
  const { results, warning } = await window.request(movePaths, {
    appId,
    entries: [
      { from: "a", to: "b", overwrite: true },
      { from: "file", to: "c", overwrite: true },
      { from: "other", to: "c", overwrite: true },
    ],
  });
  expect(results.every(({ ok }) => ok)).toBe(true);
  expect(readdirSync(folder)).toEqual(["b", "c"]);
  // Unlike a copy, a move does not merge: old is gone from b.
  expect(readdirSync(join(folder, "b"))).toEqual(["new"]);
  expect(textIn(folder)("c")).toBe("5");
  // One folder can't hold c both as a file and as a folder with x in it, which is why listKept
  // reads several places.
  expect(listKept(warning)).toEqual({ "b/old": "2", "c/x": "3", c: "4" });
});

test("links to other projects are moved and deleted as links, and never followed out", async () => {
  const other = projects.folder("other", { "precious.txt": "1" });
  const { id: appId, folder } = projects.add("shop", { "a.txt": "a" });
  symlinkSync(other, join(folder, "link"));
  const copied = await window.request(copyPaths, {
    appId,
    entries: [
      { from: "link", to: "copy" },
      { from: "a.txt", to: "link/precious.txt", overwrite: true },
    ],
  });
  // The first entry would copy what the link leads to, the second would write through it. Both
  // leave the project and fail.
  expect(copied.results.map(({ ok }) => ok)).toEqual([false, false]);
  await window.request(movePaths, { appId, entries: [{ from: "link", to: "moved" }] });
  // Removes the link at its new place. The file it led to must survive, as the last line checks.
  await window.request(deletePaths, { appId, paths: ["moved"] });
  expect(existsSync(join(folder, "moved"))).toBe(false);
  expect(textIn(other)("precious.txt")).toBe("1");
});
