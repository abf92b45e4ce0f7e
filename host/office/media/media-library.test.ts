/*
 * Runs the media requests through a test host on real folders and compares what the library lists
 * with what is on the disk. Each test makes its own apps from a map of paths to contents, changes
 * them through the request helpers and reads the list again. The contents differ between files, so
 * a test can tell which file stands behind a name. Attachment lookups are checked too, since they
 * must follow a file through renames and deletions.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
} from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { mediaContracts } from "#bridge/contracts/media.ts";
import { findMediaByName, resolveAttachment } from "#host/apps/files/media-manifest.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";

const host = startTestHost();
const current = ".morvint/media";
const older = ".velkrinStudio/media";

/** The text of each listed file of the app, by its name. */
async function listed({ id }: TestApp) {
  const { apps } = await host.window.request(mediaContracts.listAllMedia, undefined);
  const files = apps.find(({ appId }) => appId === id)?.files;
  return (
    files &&
    Object.fromEntries(files.map((file) => [file.fileName, readFileSync(file.filePath, "utf8")]))
  );
}
const rename = ({ id: appId }: TestApp, fileName: string, newBaseName: string) =>
  host.window.request(mediaContracts.renameMediaFile, { appId, fileName, newBaseName });
const remove = ({ id: appId }: TestApp, fileName: string) =>
  host.window.request(mediaContracts.deleteMediaFile, { appId, fileName });
const open = ({ id: appId }: TestApp, fileName: string) =>
  host.window.request(mediaContracts.openMediaFile, { appId, fileName });
const move = ({ id: sourceAppId }: TestApp, fileName: string, { id: targetAppId }: TestApp) =>
  host.window.request(mediaContracts.moveMediaFile, { sourceAppId, fileName, targetAppId });

// The text file and the folder called folder.png must not be listed: one has another extension,
// the other is no regular file.
test("images of both folders are listed, opened and deleted, the current folder first", async () => {
  const app = host.addApp({
    [`${current}/a.PNG`]: "new",
    [`${older}/a.PNG`]: "old",
    [`${current}/notes.txt`]: "",
    [`${current}/folder.png/b.png`]: "",
  });
  expect(await listed(app)).toEqual({ "a.PNG": "new" });
  await remove(app, "a.PNG");
  // The copy in the older folder was hidden by the one in the current folder and now takes its
  // place.
  expect(await listed(app)).toEqual({ "a.PNG": "old" });
  await open(app, "a.PNG");
  expect(host.desktop.opened).toEqual([join(app.folder, older, "a.PNG")]);
  // The second deletion finds nothing and still succeeds, whereas opening a missing file is an
  // error.
  await remove(app, "a.PNG");
  await remove(app, "a.PNG");
  expect(await listed(app)).toBeUndefined();
  await expect(open(app, "a.PNG")).rejects.toThrow("Media file not found");
});

// The new name is trimmed to "cat.png" and gets the old extension in lower case, so the result is
// cat.png.png.
test("a rename keeps the extension and moves a file into the current folder", async () => {
  const app = host.addApp({ [`${older}/Photo.PNG`]: "photo" });
  await rename(app, "Photo.PNG", " cat.png ");
  expect(await listed(app)).toEqual({ "cat.png.png": "photo" });
  expect(existsSync(join(app.folder, current, "cat.png.png"))).toBe(true);
  // Messages that show the image know it by its former name.
  const shown = await findMediaByName(app.folder, (name) => name === "Photo.PNG");
  // The manifest finds the file by its original name but reports the new one; 5 is the length of
  // "photo".
  expect(shown).toMatchObject({ logicalName: "cat.png.png", sizeBytes: 5 });
});

// The name of 130 letters "é" takes 260 bytes in UTF-8, over the limit of 255 even without its
// extension. The name "old" is refused because of a file in the other folder: names are unique
// across both.
test.each([
  ["Photo.png", "photo", "A media file with that name already exists"],
  ["Photo.png", "old", "A media file with that name already exists"],
  ["Photo.png", "Photo", "New image name must be different from current name"],
  ["Photo.png", " ", "New image name is required"],
  ["Photo.png", "../up", "Invalid image name"],
  ["Photo.png", "é".repeat(130), "Invalid image name"],
  ["../media/Photo.png", "x", "Invalid file name"],
  ["attachments-manifest.json", "x", "Unsupported media file extension"],
  ["gone.png", "x", "File was modified or deleted before the rename could complete"],
])("%s keeps its name (%#)", async (fileName, newBaseName, message) => {
  // Photo.png and photo.png are two files only where the file system tells upper from lower case.
  const app = host.addApp({
    [`${current}/Photo.png`]: "1",
    [`${current}/photo.png`]: "2",
    [`${older}/old.png`]: "3",
  });
  await expect(rename(app, fileName, newBaseName)).rejects.toThrow(message);
  expect(await listed(app)).toEqual({ "Photo.png": "1", "photo.png": "2", "old.png": "3" });
});

// Attachments are known by their original names, so a file that takes over a freed name must not
// answer for the deleted attachment.
test("an image that gets the name of a deleted attachment does not pass for it", async () => {
  const entryOf = (name: string) => ({
    logicalName: name,
    originalName: name,
    storedFileName: name,
    mimeType: "image/png",
    sizeBytes: 1,
    createdAt: "",
  });
  const app = host.addApp({
    [`${current}/a.png`]: "a",
    [`${current}/b.png`]: "b",
    [`${current}/c.png`]: "c",
    [`${current}/attachments-manifest.json`]: JSON.stringify(["a.png", "b.png"].map(entryOf)),
  });
  await remove(app, "a.png");
  // From here a.png on the disk is the attachment b.png, and a.png as an attachment stays gone.
  await rename(app, "b.png", "a");
  expect(await resolveAttachment(app.folder, "attachments:a.png")).toBeNull();
  expect(await resolveAttachment(app.folder, "attachments:b.png")).toMatchObject({
    filePath: join(app.folder, current, "a.png"),
  });
  await remove(app, "a.png");
  // c.png was never in the manifest, so its new name must not bring the attachment b.png back.
  await rename(app, "c.png", "a");
  expect(await resolveAttachment(app.folder, "attachments:b.png")).toBeNull();
});

test("moves in opposite directions both finish, and none replaces a file", async () => {
  const shop = host.addApp({ [`${current}/a.png`]: "a", [`${current}/logo.png`]: "shop" });
  const blog = host.addApp({ [`${current}/b.png`]: "b", [`${older}/logo.png`]: "blog" });
  // Both moves start together and need the same two apps in opposite roles; if each held one app
  // while it waited for the other, neither would finish.
  await Promise.all([move(shop, "a.png", blog), move(blog, "b.png", shop)]);
  // One target has its logo.png in the current folder, the other in the older one, and both must
  // refuse.
  for (const refused of [move(shop, "logo.png", blog), move(blog, "logo.png", shop)])
    await expect(refused).rejects.toThrow('Target app already has a media file named "logo.png"');
  expect(await listed(shop)).toEqual({ "b.png": "b", "logo.png": "shop" });
  expect(await listed(blog)).toEqual({ "a.png": "a", "logo.png": "blog" });
  // The pattern keeps everything in .morvint out of the app's Git repository.
  expect(readFileSync(join(blog.folder, ".morvint/.gitignore"), "utf8")).toBe("*\n");
});

// On Linux /dev/shm is usually a file system of its own, and a plain rename can't cross from one
// file system to another.
test.runIf(existsSync("/dev/shm"))("an image moves to a chat project on another disk", async () => {
  const directory = mkdtempSync("/dev/shm/project-");
  onTestFinished(() => rmSync(directory, { recursive: true }));
  const app = host.addApp({ [`${current}/a.png`]: "a" });
  const project = host.addApp({}, { type: "chat", path: "", directory });
  await move(app, "a.png", project);
  expect(readdirSync(join(directory, current))).toEqual(["a.png"]);
  expect([await listed(app), await listed(project)]).toEqual([undefined, { "a.png": "a" }]);
  // The image must end up in the project's own directory, with no media folder left in the apps
  // folder itself.
  expect(existsSync(join(getAppsFolder(), ".morvint"))).toBe(false);
});

// The link is refused wherever it leads, even to a folder of the same app.
test.each([
  ["outside the app", () => join(host.home, "Pictures")],
  ["inside the app", (app: TestApp) => join(app.folder, "public")],
])("a media folder that is a link to a folder %s is left alone", async (_, folderOf) => {
  const app = host.addApp();
  const other = host.addApp({ [`${current}/b.png`]: "b" });
  writeFiles(folderOf(app), { "a.png": "mine" });
  mkdirSync(join(app.folder, ".morvint"));
  // Only the media folder is a link; .morvint above it is a real folder.
  symlinkSync(folderOf(app), join(app.folder, current));

  expect(await listed(app)).toBeUndefined();
  // The file is gone already, as far as the library can see.
  await remove(app, "a.png");
  // The last change has the linked folder as its target, so writing through the link is covered as
  // well as reading.
  for (const change of [
    () => rename(app, "a.png", "c"),
    () => open(app, "a.png"),
    () => move(app, "a.png", other),
    () => move(other, "b.png", app),
  ])
    await expect(change()).rejects.toThrow();
  expect(await listed(other)).toEqual({ "b.png": "b" });
  // The linked folder keeps its one file: nothing was removed, renamed or added through the link.
  expect(readdirSync(folderOf(app))).toEqual(["a.png"]);
});
