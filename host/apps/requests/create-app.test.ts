/*
 * Creates apps through the createApp request and checks the folder, the first commit, the chat and
 * the database rows that result. Later tests turn to names and folders that collide, to failures
 * and to cancellation, after which neither a row nor a folder may remain. They share one host,
 * whose window also sends the cancellations.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { firstPromptSendContracts } from "#bridge/contracts/first-prompt.ts";
import { apps, chats, db } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { ensureDefaultChatProject } from "../default-chat-project.ts";
import { registerFirstPromptSendHandlers } from "./first-prompt.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

// Needed for the last test, which gives creations up through a channel of the first prompt.
registerFirstPromptSendHandlers();
const host = startAppTestHost();
const create = (name: string, more = {}) =>
  host.window.request(appContracts.createApp, { name, ...more });
const git = (cwd: string, ...args: string[]) =>
  execFileSync("git", args, { cwd, encoding: "utf8" }).trim();

test("a new app is a repository with one commit, and has a chat that begins there", async () => {
  // Outer spaces are dropped and inner ones reduced to one, which gives "My App"; the folder name
  // "my-app" is derived from that.
  const { app, chatId } = await create(" My   App ", { initialChatMode: "plan" });
  const folder = join(getAppsFolder(), "my-app");
  expect(app).toMatchObject({ name: "My App", path: "my-app", resolvedPath: folder });
  expect(existsSync(join(folder, "src", "App.tsx"))).toBe(true);
  expect(readFileSync(join(folder, ".gitignore"), "utf8")).toContain(".velkrinStudio/\n");
  expect(git(folder, "log", "--format=%s")).toBe("Init Morvint Studio app");
  // An empty status means that the commit has everything the creation wrote, apart from ignored
  // files.
  expect(git(folder, "status", "--porcelain")).toBe("");
  expect(db.select().from(chats).all()).toMatchObject([
    {
      id: chatId,
      appId: app.id,
      chatMode: "plan",
      initialCommitHash: git(folder, "rev-parse", "HEAD"),
    },
  ]);
  expect(host.appFolders()).toEqual(["my-app"]);
});

test("names are taken by apps and chat projects, folders also by what is on the disk", async () => {
  // The default chat project bears the name "Chats", so an app can't have it as well.
  ensureDefaultChatProject();
  await expect(create("Chats")).rejects.toMatchObject({ kind: "conflict" });

  // A folder without an app blocks just the folder name: the app keeps its name and moves on to
  // "my-app-2".
  mkdirSync(join(getAppsFolder(), "my-app"));
  expect((await create("My App")).app.path).toBe("my-app-2");
  // Names are compared after the spaces are reduced, so the second space makes no difference.
  await expect(create("My  App")).rejects.toThrow('An app named "My App" already exists.');
});

test("a new app gets its folder also when the user has deleted that of all apps", async () => {
  rmSync(getAppsFolder(), { recursive: true });
  await create("My App");
  expect(host.appFolders()).toEqual(["my-app"]);
});

test("apps that are made at the same time get folders of their own", async () => {
  // As names, only the two "My App" are equal, so one of them is rejected. The other three are
  // distinct but all lead to "my-app", and must be numbered without two requests getting the same
  // folder.
  const names = ["My App", "my app", "My App", "my-app"];
  const results = await Promise.allSettled(names.map((name) => create(name)));
  expect(results.map(({ status }) => status).toSorted()).toEqual([
    "fulfilled",
    "fulfilled",
    "fulfilled",
    "rejected",
  ]);
  expect(host.appFolders()).toEqual(["my-app", "my-app-2", "my-app-3"]);
});

test("a failed creation leaves nothing behind", async () => {
  writeSettings({ selectedTemplateId: "gone/away" });
  await expect(create("Shop")).rejects.toThrow("Template gone/away not found.");
  writeSettings({ selectedTemplateId: "next" });
  await expect(create("Shop")).rejects.toThrow("Template next not found");
  // Checked after both failures, so neither may have left a row, and the folder check below covers
  // the disk.
  expect(db.select().from(apps).all()).toEqual([]);
  expect(host.appFolders()).toEqual([]);
});

test("an app is undone when its window gives it up, and not even made when it does so before", async () => {
  const giveUp = (operationId: string) =>
    host.window.post(firstPromptSendContracts.cancelCreation.channel, { operationId });
  // Not awaited, so that the cancellation is sent while the creation is still pending.
  const early = create("Shop", { firstPromptCreationOperationId: "early" });
  giveUp("early");
  await expect(early).rejects.toMatchObject({ kind: "user_cancelled" });
  expect(db.select().from(apps).all()).toEqual([]);

  // Awaited this time: the app is complete, and giving it up has to remove it again.
  await create("Shop", { firstPromptCreationOperationId: "late" });
  giveUp("late");
  // A posted message brings no answer to wait for, so the test polls until the folder is gone.
  await vi.waitFor(() => expect(host.appFolders()).toEqual([]));
  expect(db.select().from(apps).all()).toEqual([]);
});
