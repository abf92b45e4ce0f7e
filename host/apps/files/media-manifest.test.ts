/*
 * Exercises the list of an app's attachments, from choosing names and storing entries to finding
 * files and dropping entries whose files are gone. Every test gets a fresh temporary folder as its
 * app, removed afterwards. Entries and files are made separately: storing an entry doesn't check
 * for its file, so a test can leave one out to play a lost attachment.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  allocateAttachmentName,
  isInsideMediaFolder,
  pruneMediaManifest,
  readMediaManifest,
  resolveAttachment,
  storeMediaManifestEntries,
} from "./media-manifest.ts";

let app: string;
beforeEach(() => void (app = mkdtempSync(join(tmpdir(), "media-"))));
afterEach(() => rmSync(app, { recursive: true }));

/**
 * A function, since `app` is another folder in each test.
 */
const manifest = () => join(app, ".morvint/media/attachments-manifest.json");
const write = (path: string, text = "x") => {
  mkdirSync(dirname(join(app, path)), { recursive: true });
  writeFileSync(join(app, path), text);
};
/**
 * Builds only the data of an entry; nothing is written to disk.
 */
const file = (storedFileName: string, requestedLogicalName: string) => ({
  requestedLogicalName,
  originalName: requestedLogicalName,
  storedFileName,
  mimeType: "application/pdf",
  sizeBytes: 3,
  createdAt: "2026-01-02T03:04:05.000Z",
});
const names = (entries: { logicalName: string }[]) => entries.map((entry) => entry.logicalName);

test("every file has one name of its own, however often it comes", async () => {
  // The fourth item names the same stored file as the first, so it gets that entry back, and
  // `again.pdf` is never used. Folders in a requested name are dropped, which makes the third a
  // `report.pdf` as well.
  const first = await storeMediaManifestEntries(app, [
    file("1.pdf", "report.pdf"),
    file("2.pdf", "report.pdf"),
    file("3.pdf", "a/b/report.pdf"),
    file("1.pdf", "again.pdf"),
  ]);
  expect(names(first)).toEqual(["report.pdf", "report-2.pdf", "report-3.pdf", "report.pdf"]);
  // Both calls read, change and rewrite the same manifest. Without the lock one could overwrite
  // the other's entry. As `2.pdf` is known, its call doesn't use up `other.pdf`.
  const [known, added] = await Promise.all([
    storeMediaManifestEntries(app, [file("2.pdf", "other.pdf")]),
    storeMediaManifestEntries(app, [file("4.pdf", "other.pdf")]),
  ]);
  expect(names([...known, ...added])).toEqual(["report-2.pdf", "other.pdf"]);
  expect(names(await readMediaManifest(app))).toHaveLength(4);
  expect(readFileSync(manifest(), "utf8")).toMatch(/^\[\n {2}\{\n {4}"logicalName": "report.pdf",/);
});

// Three backticks become one underscore, a single one also becomes one. The fox takes two UTF-16
// units, so the cut at 160 would keep half of it; that half is dropped, which leaves 159.
test.each([
  ["  ", "attachment"],
  ["C:\\photos\\me.png", "me.png"],
  ["a:{b}```c`.png", "a__b__c_.png"],
  ["x".repeat(300), "x".repeat(160)],
  [`${"x".repeat(159)}🦊`, "x".repeat(159)],
])("the name %j becomes %j", (requested, name) => {
  expect(allocateAttachmentName(requested, new Set())).toBe(name);
});

test("a number goes before the extension", () => {
  // `.env` has no extension by the rules of `extname`, so its number goes at the end.
  const used = new Set(["archive.tar.gz", ".env"]);
  expect(allocateAttachmentName("archive.tar.gz", used)).toBe("archive.tar-2.gz");
  expect(allocateAttachmentName(".env", used)).toBe(".env-2");
});

test("the manifest of older versions lives on, without what is damaged", async () => {
  const { requestedLogicalName: logicalName, ...fields } = file("1.pdf", "old.pdf");
  const old = { logicalName, ...fields, note: "kept" };
  // The second entry has its size as a string and the third is no object. Each is left out alone,
  // while the unknown `note` of the first survives.
  const entries = [old, { ...old, sizeBytes: "3" }, null];
  write(".velkrinStudio/media/attachments-manifest.json", JSON.stringify(entries));
  // Storing reads the older folder's list but writes to the newer folder, which is read first from
  // then on. The old entries must therefore be carried over.
  await storeMediaManifestEntries(app, [file("2.pdf", "new.pdf")]);
  const [kept, ...others] = await readMediaManifest(app);
  expect(kept).toEqual(old);
  expect(names(others)).toEqual(["new.pdf"]);

  // The older manifest still holds good entries, yet the result is empty: a damaged newer manifest
  // doesn't make the reader fall back to it.
  for (const damaged of ["{}", "[", "", "\0\0"]) {
    writeFileSync(manifest(), damaged);
    expect(await readMediaManifest(app)).toEqual([]);
  }
});

test("references lead to files, and entries go with their files", async () => {
  await storeMediaManifestEntries(app, [
    file("1.pdf", "a.pdf"),
    file("2.pdf", "b.pdf"),
    file("3", "c"),
  ]);
  // `b.pdf` has its file in the older folder, where the search goes second. `c` gets none, so it
  // resolves to null and is the one entry pruned.
  write(".morvint/media/1.pdf");
  write(".velkrinStudio/media/2.pdf");
  expect(await resolveAttachment(app, "attachments:a.pdf")).toMatchObject({
    logicalName: "a.pdf",
    filePath: join(app, ".morvint/media/1.pdf"),
  });
  expect((await resolveAttachment(app, "b.pdf"))?.filePath).toContain(".velkrinStudio");
  expect(await resolveAttachment(app, "c")).toBeNull();
  expect(await pruneMediaManifest(app)).toBe(1);
  expect(names(await readMediaManifest(app))).toEqual(["a.pdf", "b.pdf"]);
  expect(await pruneMediaManifest(app)).toBe(0);
});

test("a write that fails leaves the old manifest and nothing else", async () => {
  await storeMediaManifestEntries(app, [file("1.pdf", "a.pdf")]);
  rmSync(manifest());
  // A folder in the manifest's place makes the operation fail. The listing below then shows that
  // no half-finished file was left beside it.
  mkdirSync(manifest());
  await expect(storeMediaManifestEntries(app, [file("2.pdf", "b.pdf")])).rejects.toThrow(
    "not a file",
  );
  expect(readdirSync(dirname(manifest()))).toEqual(["attachments-manifest.json"]);
});

// These paths needn't exist, as only their text is examined. It is resolved first, so
// `media/../secret` ends up outside, and the media folder itself doesn't count as being inside.
test.each([
  ["/apps/shop/.morvint/media/a.png", true],
  ["/apps/shop/.velkrinStudio/media/deep/a.png", true],
  ["/apps/shop/.morvint/media", false],
  ["/apps/shop/.morvint/media/../secret", false],
  ["/apps/shop/media/a.png", false],
])("%s is in a media folder: %s", (path, isInside) => {
  expect(isInsideMediaFolder(path)).toBe(isInside);
});
