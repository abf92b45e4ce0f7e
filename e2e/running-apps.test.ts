/*
 * Drives the studio through the life of small apps: their terminal, their preview in Docker and in
 * a cloud sandbox, and their processes after the host has ended. The tests share one journey and
 * its home folder, so a setting changed in one still holds in the next. Each seeds its own app,
 * steers it by page or request, and looks beyond the page at files, process ids, ports or recorded
 * Docker calls.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Page } from "@playwright/test";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { isInUse } from "#host/runner/servers/free-port.ts";
import { getAppPort, getProxyPort } from "#host/runner/servers/ports.ts";
import { installFakeDocker } from "#host/runner/test-support/fake-docker.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { isAlive } from "#testing/processes.ts";
import { CloudSandboxService } from "#testing/services/cloud-sandbox.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { see, startJourney } from "./journey.ts";
import { waitUntil } from "./studio.ts";

const cloud = new CloudSandboxService();
const server = serveForTests(cloud);
let docker: ReturnType<typeof installFakeDocker>;
const journey = startJourney(() => ({
  env: server.env,
  prepare({ home, env }) {
    docker = installFakeDocker(home);
    // The host gets a copy of this environment when it is spawned, so the change must come before
    // the first launch. The front place makes the fake win over an installed Docker.
    env.PATH = docker.folder + delimiter + env.PATH;
  },
}));

/** An app whose server is up at once, and which notes its process id. */
async function seedSmallApp(name: string) {
  const { studio } = journey;
  const { app, chatId } = await studio.request(appContracts.createApp, { name });
  const { id: appId, resolvedPath: folder } = app;
  const port = getAppPort(appId, studio.env);
  writeFileSync(join(folder, "server.cjs"), smallServer(name));
  await studio.request(appContracts.updateAppCommands, {
    appId,
    installCommand: "true",
    startCommand: `node server.cjs ${port}`,
    previewUrl: null,
  });
  // Read at each call, since a restarted app has another process id.
  const pid = () => Number(readFileSync(join(folder, "server.pid"), "utf8"));
  return { appId, chatId, folder, port, proxyPort: getProxyPort(appId, studio.env), pid };
}

async function openTerminal(page: Page) {
  const toggle = page.getByTestId("toggle-terminal-button");
  // A click on a pressed toggle would close the panel. The waits below matter too: `page.keyboard`
  // types into whatever has the focus.
  if ((await toggle.getAttribute("aria-pressed")) !== "true") await toggle.click();
  await see(page.getByText(/^Terminal of .* opened in/)).toBeAttached();
  await see(page.locator(".xterm-helper-textarea")).toBeFocused();
  return page.locator(".xterm-rows");
}

test("the terminal is a real shell in the app's folder, and outlives a reload", async () => {
  const app = await seedSmallApp("Shell");
  const page = await journey.studio.open(`/chat?id=${app.chatId}`);
  const isEmulatorLoaded = () =>
    page.evaluate(() =>
      performance.getEntriesByType("resource").some(({ name }) => name.includes("terminal-panel")),
    );
  await page.getByTestId("toggle-terminal-button").waitFor();
  expect(await isEmulatorLoaded()).toBe(false);
  const screen = await openTerminal(page);
  expect(await isEmulatorLoaded()).toBe(true);
  const run = (line: string) => page.keyboard.type(`${line}\n`);

  // Ctrl+W belongs to the shell here, and does not close the window.
  await page.keyboard.type("touch wrong");
  // Erases the word before the cursor and leaves `touch `, which the next line completes to `touch
  // made-here`. So `made-here` must exist and `wrong` must not.
  await page.keyboard.press("Control+w");
  // With lines above it, a search shows the text in the middle, where it stays when the notice of
  // changed files takes some rows from the terminal.
  await run("made-here; seq 50; printf '\\e[31m%s\\e[0m\\n' crimson-$((6*7))");
  // The typed line holds `$((6*7))`, so `crimson-42` can only be the shell's output. By then
  // `touch` has run, and the files need no wait.
  await see(screen.getByText("crimson-42")).toHaveCSS("color", "rgb(220, 38, 38)");
  expect(["made-here", "wrong"].map((name) => existsSync(join(app.folder, name)))).toEqual([
    true,
    false,
  ]);

  // As an emoji picker enters text: without a key.
  await page.keyboard.insertText("touch picked-🐟");
  await page.keyboard.press("Enter");
  await waitUntil("the text arrives", () => existsSync(join(app.folder, "picked-🐟")));

  const columns = async () => {
    const file = `columns-${Date.now()}`;
    // The shell creates `next` before `tput` has written to it. The rename lets the awaited name
    // appear together with its content, and the time in that name keeps a poll from reading an
    // earlier result.
    await run(`tput cols > next && mv next ${file}`);
    await waitUntil("the shell writes its width", () => existsSync(join(app.folder, file)));
    return Number(readFileSync(join(app.folder, file), "utf8"));
  };
  const before = await columns();
  for (let step = 0; step < 3; step++) await page.keyboard.press("Control+-");
  await expect.poll(columns).toBeGreaterThan(before);

  await run("seq 1000 1200");
  // `seq` prints 1199, but the typed command does not contain it. The 201 lines also push
  // `crimson-42` out of the visible rows.
  await see(screen).toContainText("1199");
  await see(screen).not.toContainText("crimson-42");
  await page.reload();
  await journey.studio.open(`/chat?id=${app.chatId}`);
  // Nothing has been typed since the reload, so the number comes from kept output. `screen` stays
  // usable because a locator looks up its element anew.
  await see(await openTerminal(page)).toContainText("1199");
  await page.keyboard.press("Control+f");
  await page.keyboard.type("crimson-42");
  await see(screen).toContainText("crimson-42");
  await page.keyboard.press("Escape");

  await run("exit 3");
  await page.getByText("The shell has ended with code 3").waitFor();
  await page.getByRole("button", { name: "Restart shell" }).click();
  await openTerminal(page);
  await run("echo $$ > shell.pid; echo again-$((1+1))");
  await see(screen).toContainText("again-2");

  // `again-2` is printed after the file is written, so no wait is needed. The id must be read
  // while the app still exists.
  const shellPid = Number(readFileSync(join(app.folder, "shell.pid"), "utf8"));
  await journey.studio.request(appContracts.deleteApp, { appId: app.appId });
  await expect.poll(() => isAlive(shellPid)).toBe(false);
});

test("the preview shows an app in Docker, and then in a cloud sandbox", async () => {
  const { studio } = journey;
  await studio.seedSettings({ runtimeMode2: "docker" });
  const { appId, chatId, folder } = await seedSmallApp("Boxed");
  const page = await studio.open(`/chat?id=${chatId}`);
  const preview = page.frameLocator("iframe[src^='http://localhost']");
  await preview.getByText("Boxed").waitFor();
  expect(docker.calls().at(-1)).toMatch(/^run --rm /);

  // A text that the boxed server does not send, so the old preview cannot satisfy the wait below.
  writeFileSync(join(folder, "index.html"), "<head></head>Cloudy");
  await studio.request(settingsContracts.setUserSettings, { runtimeMode2: "cloud" });
  await studio.request(appContracts.restartApp, { appId });
  await preview.getByText("Cloudy").waitFor();
  // The next test expects its app to run as a process of this machine.
  await studio.request(settingsContracts.setUserSettings, { runtimeMode2: "host" });
});

test("nothing of an app is left after a killed host or a quit, and it starts again", async () => {
  const { studio } = journey;
  const app = await seedSmallApp("Survivor");
  const preview = async () => (await fetch(`http://localhost:${app.proxyPort}/`)).text();
  await studio.request(appContracts.runApp, { appId: app.appId });

  // SIGKILL leaves the host no moment to clean up, so the app has to end without its help.
  await studio.quit("SIGKILL");
  await expect.poll(() => isAlive(app.pid())).toBe(false);
  await studio.launch();
  await studio.request(appContracts.runApp, { appId: app.appId });
  expect(await preview()).toContain("Survivor");

  // This one ignores the polite request to end.
  await fetch(`http://localhost:${app.port}/ignore-sigterm`);
  // `quit` gives null for a host that a signal ended, so 0 shows that it finished by itself.
  expect(await studio.quit()).toBe(0);
  await expect.poll(() => isAlive(app.pid())).toBe(false);
  expect(await Promise.all([app.port, app.proxyPort].map(isInUse))).toEqual([false, false]);
});
