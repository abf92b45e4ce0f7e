/*
 * Runs the requests that change an app's fields, its branches and the list of apps against one
 * test host, and checks the replies together with the database or git. Each test adds its own
 * apps, and the steps within a test build on each other, so their order matters.
 */
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { db } from "#host/core/database/index.ts";
import { loadApp } from "../app-records.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
const { window } = host;

test("commands come in pairs, and without them the usual ones apply", async () => {
  const { id: appId } = host.add("shop");
  const update = (installCommand: string | null, startCommand: string, previewUrl = "") =>
    window.request(appContracts.updateAppCommands, {
      appId,
      installCommand,
      startCommand,
      previewUrl,
    });
  // The spaces around the install command are there to be trimmed, as the stored value below
  // shows.
  await update(" npm i ", "npm start", "http://localhost:3000");
  const stored = { installCommand: "npm i", startCommand: "npm start" };
  expect(loadApp(appId)).toMatchObject({ ...stored, previewUrl: "http://localhost:3000" });
  // A start command of one space counts as missing once trimmed, which leaves half a pair.
  await expect(update("npm i", " ")).rejects.toThrow(
    "Both install and start commands are required",
  );
  await expect(update("a", "b", "localhost")).rejects.toThrow("must be an absolute http://");
  // Neither refused update may have changed the stored commands.
  expect(loadApp(appId)).toMatchObject(stored);
  // Null and empty text both clear a command, and the preview address is empty by default.
  await update(null, "");
  expect(loadApp(appId)).toMatchObject({ installCommand: null, startCommand: null });
});

test("an app becomes a favourite and stops being one", async () => {
  const { id: appId } = host.add("shop");
  const toggle = () => window.request(appContracts.addToFavorite, { appId });
  // The array is evaluated from left to right, so the second toggle starts after the first has
  // finished and undoes it.
  expect([await toggle(), await toggle()]).toEqual([{ isFavorite: true }, { isFavorite: false }]);
  const missing = window.request(appContracts.addToFavorite, { appId: 99 });
  await expect(missing).rejects.toThrow(
    "Failed to toggle favorite status: App with ID 99 not found.",
  );
});

test("a branch gets a free name", async () => {
  const { id: appId, git } = host.add("shop", {}, { withGit: true });
  git("branch", "other");
  const rename = (oldBranchName: string, newBranchName: string) =>
    window.request(appContracts.renameBranch, { appId, oldBranchName, newBranchName });
  await rename("main", "trunk/1");
  // The renamed branch was checked out, and the checkout follows it to the new name.
  expect(git("branch", "--show-current")).toBe("trunk/1");
  // The first rename has taken "main" away, so it now serves as a missing branch.
  await expect(rename("main", "x")).rejects.toThrow("Branch 'main' not found.");
  await expect(rename("trunk/1", "other")).rejects.toThrow("Branch 'other' already exists.");
  // Git would read a name that begins with a dash as an option.
  await expect(rename("other", "-D")).rejects.toThrow('Invalid git reference: "-D"');
  const { commitHash } = await window.request(appContracts.getCurrentCommitHash, { appId });
  expect(commitHash).toBe(git("rev-parse", "HEAD"));
});

test("the newest app comes first in the list", async () => {
  const [shop, notes] = [host.add("shop"), host.add("notes", {}, { type: "chat" })];
  // Rows added in quick succession could share a creation time. Using the ids makes the second app
  // surely the newer one.
  db.$client.exec("UPDATE apps SET created_at = id");
  const { apps } = await window.request(appContracts.listApps, undefined);
  expect(apps).toMatchObject([
    { id: notes.id, type: "chat", resolvedPath: notes.folder, isDefaultChatProject: false },
    { id: shop.id, type: "app", resolvedPath: shop.folder },
  ]);
  expect(await window.request(systemContracts.getAppVersion, undefined)).toEqual({
    version: "1.2.3",
  });
});
