/*
 * Changes settings through the page as a user would, then asks the host or reads the disk to see
 * what was really kept. A setting is first brought up through the search and then changed, and a
 * restart separates what is stored from what the window merely shows. The second test continues
 * with the data of the first, so their order counts.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { agentContracts } from "#bridge/contracts/agent.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { seeBriefly, startJourney } from "./journey.ts";

const journey = startJourney();
const settingsFile = () => join(journey.studio.userData, "user-settings.json");
/**
 * Asks the host rather than the page, whose controls can run ahead of what is stored.
 */
const stored = () => journey.studio.request(settingsContracts.getUserSettings, undefined);

/** Goes to a setting through the search. */
async function find(label: string) {
  const page = await journey.studio.open("/settings");
  await page.getByRole("searchbox", { name: "Search settings" }).fill(label);
  await page.getByRole("button", { name: label }).first().click();
  return page;
}

/**
 * Expects the setting to be on screen already, usually through `find`. It returns once the control
 * shows the option, which does not yet prove that the host has stored it.
 */
async function choose(select: string, option: string) {
  const page = await journey.studio.window();
  await page.getByRole("combobox", { name: select, exact: true }).click();
  await page.getByRole("option", { name: option }).click();
  await page.getByRole("combobox", { name: select, exact: true }).getByText(option).waitFor();
}

test("settings are found, changed and kept over a restart, beside a key that was saved elsewhere", async () => {
  const { studio } = journey;
  await studio.seedSettings({
    githubAccessToken: { value: "github-token" },
    githubUser: { email: "ines@example.com" },
    vercelAccessToken: { value: "vercel-token" },
    maxChatTurnsInContext: 10,
  });
  const page = await find("Release Channel");
  // The window's cache does not learn of this write.
  await studio.request(settingsContracts.setUserSettings, {
    providerSettings: { openai: { apiKey: { value: "sk-elsewhere" } } },
  });
  await choose("Release channel", "Beta");
  await page.getByRole("button", { name: "Restart Morvint Studio" }).waitFor();

  await find("Max Chat Turns");
  // Going back to the default removes the seeded 10 from the file instead of storing a 3; the
  // check of the file's text below relies on that.
  await choose("Max Chat Turns in Context", "Default (3)");
  await choose("Max Tool Calls (Agent)", "Low (50)");
  await find("Default Chat Mode");
  await choose("Default Chat Mode", "Build");
  await find("Agent Permissions");
  await choose("execute_command", "Never allow");
  await find("GitHub Integration");
  const disconnect = page.getByRole("button", { name: "Disconnect from GitHub" });
  await seeBriefly(page, "Disconnected from GitHub", () => disconnect.click());
  for (const name of [
    "Keep app previews running forever",
    "Block unsafe npm packages",
    "Enable Cloud Sandbox",
  ]) {
    await find(name);
    // Flips the switch from whatever state it has. The direction is pinned only by the values
    // expected after the restart, so a changed default makes those fail.
    const checked = !(await page.getByRole("switch", { name }).isChecked());
    await page.getByRole("switch", { name }).click();
    await page.getByRole("switch", { name, checked }).waitFor();
  }
  await find("Zoom Level");
  await choose("Zoom level", "90%");
  await page.getByRole("combobox", { name: "Language" }).click();
  await page.getByRole("option", { name: "Español" }).click();
  // The control's own label is translated, so this shows that the new language is in use. Steps
  // that search by English labels have to come before it.
  await page.getByRole("combobox", { name: "Idioma" }).waitFor();
  // The page shows a choice before the host has stored it.
  await expect.poll(stored).toMatchObject({ language: "es" });

  await studio.quit();
  await studio.launch();
  // The key written behind the window's back must survive the window's later changes. It comes
  // back masked: of `sk-elsewhere` the first four and last four characters remain, `sk-e` and
  // `here`.
  expect(await stored()).toMatchObject({
    releaseChannel: "beta",
    maxToolCallSteps: 50,
    defaultChatMode: "build",
    previewIdleTimeoutPolicy: "never",
    blockUnsafeNpmPackages: false,
    experiments: { enableCloudSandbox: true },
    zoomLevel: "90",
    language: "es",
    vercelAccessToken: { isMasked: true },
    providerSettings: { openai: { apiKey: { value: "sk-e••••••••here" } } },
  });
  expect(readFileSync(settingsFile(), "utf8")).not.toMatch(/github(User|AccessToken)|maxChatTurns/);
  expect(await studio.request(agentContracts.getTools, undefined)).toContainEqual(
    expect.objectContaining({ name: "execute_command", consent: "never" }),
  );
});

test("a switch of the runtime asks before it stops the running app, and nothing comes back after a reset", async () => {
  const { studio } = journey;
  // The first test left the page in Spanish, while the labels below are English. The 100 gives the
  // reset a value to clear.
  await studio.seedSettings({ language: "en", zoomLevel: "100", maxToolCallSteps: 100 });
  const app = await studio.seedApp("doomed");
  const page = await studio.open(`/chat?id=${app.chatId}`);
  const address = await page.locator("iframe[src^='http']").first().getAttribute("src");
  // A refused connection counts as not served, and so does a missing address, because `fetch`
  // rejects an empty one.
  const isServed = () =>
    fetch(address ?? "").then(
      ({ ok }) => ok,
      () => false,
    );

  await find("Runtime Mode");
  await page.getByRole("combobox", { name: "Runtime Mode" }).click();
  await page.getByRole("option", { name: "Docker" }).click();
  await page.getByText("Switch runtime mode?").waitFor();
  // While the question is open, neither the setting nor the app may have changed.
  expect((await stored()).runtimeMode2).toBeUndefined();
  expect(await isServed()).toBe(true);
  await page.getByRole("button", { name: "Switch runtime" }).click();
  await page.getByRole("link", { name: "Docker Desktop" }).waitFor();
  await expect.poll(isServed).toBe(false);

  await find("Reset Everything");
  await page.locator("#setting-reset").getByRole("button").click();
  await page.getByRole("dialog").getByRole("button", { name: "Reset Everything" }).click();
  await page.getByText("Successfully reset everything").waitFor();
  // A restart shows whether the old data returns from the disk or is written back by the ending
  // host.
  await studio.quit();
  await studio.launch();
  const settings = await stored();
  expect(settings.providerSettings).toEqual({});
  expect(settings.maxToolCallSteps).toBeUndefined();
  expect(existsSync(app.folder)).toBe(false);
  const { apps } = await studio.request(appContracts.listApps, undefined);
  expect(apps.map(({ name }) => name)).not.toContain("doomed");
});
