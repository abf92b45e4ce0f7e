/*
 * Sends the link requests through a test window to the registered handlers, and checks the answers
 * as well as what the project folders hold on disk. The handlers and the window are shared by the
 * whole file, while each test adds projects of its own. One test follows a link from creation to
 * removal; the others fix which requests are refused, and with which message.
 */
import { existsSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { symlinkContracts } from "#bridge/contracts/symlink.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerSymlinkHandlers } from "./symlinks.ts";

const projects = temporaryProjects();
registerSymlinkHandlers();
const window = new TestWindow();
const { create, remove, getEntryInfo } = symlinkContracts;

function twoProjects() {
  const shop = projects.add("shop", { "ui/button.tsx": "button" });
  const notes = projects.add("notes", { "a.md": "a" }, { type: "chat" });
  return { shop, notes, sides: { sourceAppId: shop.id, targetAppId: notes.id } };
}

test("a folder of one project shows in another until the link is removed", async () => {
  const { shop, notes, sides } = twoProjects();
  // The target has a backslash and a parent folder `shared` that isn't there yet. The answer must
  // use a forward slash, and the parent must have been made.
  const linked = await window.request(create, {
    ...sides,
    sourcePath: "ui",
    targetPath: "shared\\ui",
  });
  expect(linked).toEqual({ targetPath: "shared/ui" });
  const entry = { appId: notes.id, path: "shared/ui" };
  // `readlinkSync` gives what the link itself stores: the full path of the source folder, not one
  // relative to the link.
  expect(readlinkSync(join(notes.folder, entry.path))).toBe(join(shop.folder, "ui"));
  expect(await window.request(getEntryInfo, entry)).toEqual({
    isSymlink: true,
    linkTarget: join(shop.folder, "ui"),
  });
  await window.request(remove, entry);
  expect(existsSync(join(notes.folder, entry.path))).toBe(false);
  // Had the removal gone through the link, this source file would be lost.
  expect(existsSync(join(shop.folder, "ui/button.tsx"))).toBe(true);
  const gone = { isSymlink: false, linkTarget: null };
  expect(await window.request(getEntryInfo, entry)).toEqual(gone);
});

test.each([
  ["missing", "b", "Source path does not exist: missing"],
  ["ui", "a.md", 'A file or folder already exists at "a.md" in the target project'],
  ["ui", "../b", "Unsafe path"],
])("linking %s to %s is refused", async (sourcePath, targetPath, message) => {
  const { sides } = twoProjects();
  const linked = window.request(create, { ...sides, sourcePath, targetPath });
  await expect(linked).rejects.toThrow(message);
});

test("a folder can't be linked into itself, also when one project is in the other", async () => {
  const { shop, sides } = twoProjects();
  const request = { sourcePath: "ui", targetPath: "b" };
  // Here the ids differ, yet `b` in this project would be `shop/ui/inner/b`, which lies under the
  // source folder `shop/ui`.
  const inner = projects.add("shop/ui/inner");
  for (const [targetAppId, message] of [
    [shop.id, "Cannot link a project's files into itself"],
    [inner.id, "Cannot link a folder into a location inside itself"],
    [99, "Project not found: 99"],
  ] as const) {
    // `targetAppId` comes last, so that it replaces the one in `sides`.
    const linked = window.request(create, { ...sides, ...request, targetAppId });
    await expect(linked).rejects.toThrow(message);
  }
});

test("only links are removed", async () => {
  const { notes } = twoProjects();
  const removed = window.request(remove, { appId: notes.id, path: "a.md" });
  await expect(removed).rejects.toMatchObject({
    message: "Not a symlink: a.md",
    kind: "validation",
  });
  expect(existsSync(join(notes.folder, "a.md"))).toBe(true);
});
