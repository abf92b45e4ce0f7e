/*
 * Sends the requests for environment variables through a TestWindow and compares the replies, the
 * text of .env.local and the recorded sync calls. The handlers are registered once, before the
 * tests, and every test adds its own project folder, so only the window and the recorded calls are
 * shared. Refusals are checked twice: by the message and, where a file exists, by its unchanged
 * text.
 */
import { readFileSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../../test-support/test-projects.ts";
import { registerAppEnvVarHandlers } from "./index.ts";

const projects = temporaryProjects();
/**
 * This list is never emptied. The exact comparison in the first test therefore holds only while no
 * earlier test has stored variables.
 */
const synced: unknown[] = [];
registerAppEnvVarHandlers({ scheduleCloudSandboxSync: (change) => void synced.push(change) });
const window = new TestWindow();
const { getAppEnvVars, setAppEnvVars } = miscContracts;

test("an app's variables are replaced as a whole", async () => {
  const { id: appId, folder } = projects.add("shop");
  const file = () => readFileSync(join(folder, ".env.local"), "utf8");
  expect(await window.request(getAppEnvVars, { appId })).toEqual([]);
  const envVars = [
    { key: "URL", value: "https://a.b" },
    { key: "NAME", value: "My shop" },
  ];
  await window.request(setAppEnvVars, { appId, envVars });
  // Only the value with a space gets quotes, and no line break follows the last variable.
  expect(file()).toBe('URL=https://a.b\nNAME="My shop"');
  // The mask picks the bits of group and others: 0o600 gives 0, while 0o644 would give 0o044.
  expect(statSync(join(folder, ".env.local")).mode & 0o077).toBe(0);
  expect(await window.request(getAppEnvVars, { appId })).toEqual(envVars);
  // This has to come before the second request to set variables, which adds another entry.
  expect(synced).toEqual([{ appId, changedPaths: [".env.local"] }]);
  await window.request(setAppEnvVars, { appId, envVars: [] });
  // An empty list empties the file but doesn't delete it.
  expect(file()).toBe("");
});

test("a file of variables that several apps share by links stays shared, with its comments", async () => {
  const { id: appId, folder } = projects.add("shop");
  const shared = join(projects.folder("shared", { env: "# Shared\nA=0" }), "env");
  symlinkSync(shared, join(folder, ".env.local"));
  await window.request(setAppEnvVars, { appId, envVars: [{ key: "A", value: "1" }] });
  // Reading the target and not the link shows that the write went through the link.
  expect(readFileSync(shared, "utf8")).toBe("# Shared\nA=1");
});

test.each([
  { key: "A\nSECRET", value: "1" },
  { key: "A=B", value: "1" },
  { key: "#A", value: "1" },
  { key: "", value: "1" },
])("%j, which would be read back as something else, is refused", async (entry) => {
  const { id: appId, folder } = projects.add("shop", { ".env.local": "A=0" });
  const request = window.request(setAppEnvVars, { appId, envVars: [entry] });
  await expect(request).rejects.toThrow("can't be stored in .env.local");
  // The check comes before any writing, so the old text is still complete.
  expect(readFileSync(join(folder, ".env.local"), "utf8")).toBe("A=0");
});

test("an app that is gone has no variables", async () => {
  const gone = { appId: 99, envVars: [] };
  const set = window.request(setAppEnvVars, gone);
  await expect(set).rejects.toThrow("Failed to set environment variables: App not found");
  const get = window.request(getAppEnvVars, gone);
  await expect(get).rejects.toThrow("Failed to get environment variables: App not found");
});
