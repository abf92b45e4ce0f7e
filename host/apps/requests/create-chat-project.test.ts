import { join } from "node:path";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { getWorkspacesFolder } from "#host/core/folders.ts";
import { loadApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();

test("a chat project is in the folder that was chosen, or in a new one", async () => {
  const folderOf = async (directory?: string) => {
    const input = { name: " Notes ", ...(directory && { directory }) };
    const { appId } = await host.window.request(appContracts.createChatProject, input);
    const project = loadApp(appId);
    expect(project).toMatchObject({ name: "Notes", type: "chat", path: "" });
    return resolveAppDirectory(project);
  };
  const chosen = host.folder("chosen");
  expect(await folderOf(chosen)).toBe(chosen);
  expect(await folderOf()).toBe(join(getWorkspacesFolder(), "notes"));
  expect(await folderOf()).toBe(join(getWorkspacesFolder(), "notes-2"));
});
