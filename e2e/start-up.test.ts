/*
 * Follows the host through its starts and ends: the import question, links from the command line,
 * the encrypted key, the lock, the backup and damaged files. The tests build on one another in one
 * home folder. The key stored in the second is read back in the fourth, and the two that damage
 * files come last because nothing repairs them.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { startJourney } from "./journey.ts";

const journey = startJourney(() => ({
  // In lower case, as a browser hands it over.
  args: ["morvintstudio://mcp-oauth-return"],
  prepare({ home }) {
    // The home folder is the host's working directory. If these lines won over its environment,
    // `/bin/false` would be its browser and no window would open.
    writeFileSync(join(home, ".env"), "NODE_ENV=test\nMORVINT_BROWSER=/bin/false\n");
    const legacy = join(home, ".config", "velkrin-studio");
    mkdirSync(legacy, { recursive: true });
    // An empty settings file in this folder is enough to bring up the import question.
    writeFileSync(join(legacy, "user-settings.json"), "{}");
  },
}));
const inUserData = (name: string) => join(journey.studio.userData, name);

test("the first window opens after the question of the import, and follows the launch's link", async () => {
  const { studio } = journey;
  const box = await studio.window();
  await box.getByRole("button", { name: "Start Fresh" }).click({ noWaitAfter: true });
  // Until the box has closed it is still the first window, and `window()` below would return it
  // again.
  await expect.poll(() => box.isClosed()).toBe(true);
  await (await studio.window()).getByRole("navigation").first().waitFor();
  await expect.poll(() => studio.log()).toContain("hostname mcp-oauth-return");
  // What waits for the first screen runs after it.
  await expect.poll(() => studio.log()).toContain("Startup executable paths");
});

test("a key is stored encrypted, whatever a .env file says of the mode", async () => {
  const providerSettings = { openai: { apiKey: { value: "sk-very-secret" } } };
  await journey.studio.request(settingsContracts.setUserSettings, { providerSettings });
  const stored = readFileSync(inUserData("user-settings.json"), "utf8");
  expect(stored).toContain("openai");
  expect(stored).not.toMatch(/sk-very-secret|"isTestMode": ?true/);
});

test("a second launch hands its link to the first and ends", async () => {
  const { studio } = journey;
  // The pair is exit code and signal: the second instance ends by itself and without an error.
  expect(await once(studio.spawnHost(["morvint://morvint-login"]), "exit")).toEqual([0, null]);
  await expect.poll(() => studio.log()).toContain("hostname morvint-login");
});

test("a quit leaves no lock and no write-ahead log, and an upgrade is backed up", async () => {
  const { studio } = journey;
  expect(existsSync(inUserData("session.lock"))).toBe(true);
  expect(await studio.quit()).toBe(0);
  expect(["session.lock", "morvint.db-wal"].map(inUserData).filter(existsSync)).toEqual([]);

  // Written while the host is down, so that the next start finds an older version and treats
  // itself as an upgrade.
  writeFileSync(inUserData(".last_version"), "0.0.1");
  await studio.launch();
  expect(readdirSync(inUserData("backups"))).toHaveLength(1);
  expect(
    await studio.request(settingsContracts.revealProviderSetting, { providerId: "openai" }),
  ).toMatchObject({ apiKey: { value: "sk-very-secret" } });
});

test("a damaged key file is reported in the window", async () => {
  const { studio } = journey;
  await studio.quit();
  writeFileSync(inUserData("secret.key"), "short");
  await studio.launch();
  await (await studio.window()).getByText("secret.key.damaged").waitFor();
});

test("a damaged database is reported with its cause, its file and the backups", async () => {
  const { studio } = journey;
  await studio.quit();
  // SQLite recognises its files by their header, which these 5000 letters lack. `launch` waits for
  // a window, so the host must open one even without its database.
  writeFileSync(inUserData("morvint.db"), "x".repeat(5000));
  await studio.launch();
  const text = await (await studio.window()).getByText("could not initialize").innerText();
  for (const part of ["file is not a database", inUserData("morvint.db"), inUserData("backups")])
    expect(text).toContain(part);
});
