/*
 * Tests by window requests which folder a chat project uses: the chosen one, or one in the
 * workspaces folder that is named after the project. Both tests share one host and compare what
 * the requests answer with the stored app records.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { getWorkspacesFolder } from "#host/core/folders.ts";
import { folderOfApp, loadApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";
import { registerChatProjectHandlers } from "./chat-project.ts";
import { fakeFolderPicker } from "../test-support/test-projects.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
registerChatProjectHandlers(fakeFolderPicker().shell);
const { createChatProject, listApps } = appContracts;

test("a chat project is in the folder that was chosen, or in a new one", async () => {
  const folderOf = async (directory?: string) => {
    // Without a directory the key is left out altogether. The spaces around the name must be gone
    // from the stored project.
    const input = { name: " Notes ", ...(directory && { directory }) };
    const { appId } = await host.window.request(createChatProject, input);
    const project = loadApp(appId);
    expect(project).toMatchObject({ name: "Notes", type: "chat", path: "" });
    return resolveAppDirectory(project);
  };
  const chosen = host.folder("chosen");
  expect(await folderOf(chosen)).toBe(chosen);
  expect(await folderOf()).toBe(join(getWorkspacesFolder(), "notes"));
  // The request before has taken "notes", so the same name now gets "notes-2".
  expect(await folderOf()).toBe(join(getWorkspacesFolder(), "notes-2"));
});

test("a project that leaves its own folder for another one finds it again", async () => {
  const { appId: projectId } = await host.window.request(createChatProject, { name: "Plans" });
  const own = folderOfApp(projectId);
  const chosen = host.folder("chosen");
  for (const directory of [null, chosen, host.folder("other"), chosen, null]) {
    await host.window.request(chatProjectContracts.setDirectory, { projectId, directory });
    // null stands for the project's own folder, whose place was read before the first change.
    expect(folderOfApp(projectId)).toBe(directory ?? own);
    const { apps } = await host.window.request(listApps, undefined);
    // Only directory follows the change; path stays empty throughout.
    expect(apps.find(({ id }) => id === projectId)).toMatchObject({ path: "", directory });
  }
});
