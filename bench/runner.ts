/*
 * Measures the preview of an app in three ways: opening it in the studio beside running its
 * commands in a shell, loading its page through the proxy beside its own server, and flooding the
 * host with output from a server and a terminal. The first two compare medians of alternating
 * runs. The floods have no counterpart; they watch how long the window's requests take and how the
 * host's memory grows until a closing text is on the page. All share one studio, which the first
 * part quits and launches again in each round, so the parts must run one after another.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { type Browser, chromium, type Page } from "@playwright/test";
import { appContracts } from "#bridge/contracts/app.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { defaultPnpmDevCommand, defaultPnpmInstallCommand } from "#host/runner/pnpm/commands.ts";
import { getAppPort, getProxyPort } from "#host/runner/servers/ports.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { Studio } from "../e2e/studio.ts";
import { type Figure, median, timed } from "./measure.ts";

const starts = 5;
const loads = 9;
const heading = "Welcome to Your Blank App";

type App = Awaited<ReturnType<Studio["seedApp"]>>;

/** An app from the scaffold in the preview, and floods of output from a server and a shell. */
export async function benchmarkRunner(): Promise<Figure[]> {
  const studio = await Studio.start();
  const browser = await chromium.launch({ executablePath: findBrowser()?.path });
  try {
    const app = await studio.seedApp("Bench");
    return [
      await compareStarts(studio, browser, app),
      await compareLoads(studio, browser, app),
      ...(await measureFloods(studio)),
    ];
  } finally {
    await browser.close();
    await studio.stop();
  }
}

/** With an empty cache, so that every module is fetched. */
async function timePageLoad(browser: Browser, url: string): Promise<number> {
  // A page made this way has a browser context of its own, and so nothing cached from earlier
  // loads.
  const page = await browser.newPage();
  const time = await timed(async () => {
    // Goes on as soon as the response begins. The wait for a heading ends the measurement, so a
    // page that draws it by script is timed until then.
    await page.goto(url, { waitUntil: "commit" });
    await page.waitForFunction(() => document.querySelector("h1"));
  });
  await page.context().close();
  return time;
}

async function compareStarts(studio: Studio, browser: Browser, app: App): Promise<Figure> {
  const [ours, bare] = [[] as number[], [] as number[]];
  // The first round lets the server bundle its dependencies.
  for (let round = 0; round <= starts; round++) {
    // Runs from opening the chat until the heading stands inside the preview's frame, so it covers
    // the start of the app as well as the load of its page.
    const opened = await timed(async () => {
      const page = await studio.open(`/chat?id=${app.chatId}`);
      const frame = await (
        await page.waitForSelector("iframe[src^='http://localhost']")
      ).contentFrame();
      await frame?.waitForFunction((text) => document.body?.textContent.includes(text), heading);
    });
    // In a window that has not seen the app, as after the start of the application.
    await studio.open("/settings");
    // The shell starts a server on the app's own port next, so the studio must not be running one
    // there.
    await studio.quit();
    const inShell = await timeStartInShell(studio, browser, app);
    await studio.launch();
    const window = await studio.open("/");
    // The window's cache outlives the restart. Emptied, it makes the next opening fetch the
    // modules again, as the bare page load has to.
    await (await window.context().newCDPSession(window)).send("Network.clearBrowserCache");
    await wait(2_000);
    // Round 0 is thrown away on both sides, which leaves five of the six rounds.
    if (round > 0) ours.push(opened);
    if (round > 0) bare.push(inShell);
  }
  const what = "open an installed app | its commands and a page load";
  return { what, ours: median(ours), bare: median(bare), unit: "ms", aim: 1.3 };
}

async function timeStartInShell(studio: Studio, browser: Browser, app: App): Promise<number> {
  const port = getAppPort(app.id, studio.env);
  // Put first in PATH, so that the shell finds the studio's pnpm before any other.
  const pnpm = join(studio.userData, "managed-tools", "pnpm", "node_modules", ".bin");
  const env = { ...studio.env, PATH: pnpm + delimiter + studio.env.PATH };
  const line = `${defaultPnpmInstallCommand} && ${defaultPnpmDevCommand} --port ${port}`;
  const server = startProcess(line, [], { shell: true, cwd: app.folder, env });
  const started = await timed(async () => {
    // Leaving the loop would normally destroy the stream, and the server's next write to it would
    // then fail. The option keeps it open.
    for await (const text of server.stdout.iterator({ destroyOnReturn: false }))
      if (String(text).includes("localhost")) return;
  });
  // Nobody reads the output from here on. Left unread, it would fill the pipe and could block the
  // server during the page load.
  server.stdout.resume();
  const loaded = await timePageLoad(browser, `http://localhost:${port}`);
  // The listener for the exit is set before the kill, so the exit can't be missed, and the port
  // isn't wanted again before the server is gone.
  await Promise.all([once(server, "exit"), killProcessTree(server)]);
  // The two parts follow each other: 1,500 ms until the address is printed and 700 ms for the page
  // make 2,200.
  return started + loaded;
}

async function compareLoads(studio: Studio, browser: Browser, { id }: App): Promise<Figure> {
  await studio.request(appContracts.runApp, { appId: id });
  const [ours, bare] = [[] as number[], [] as number[]];
  for (let load = 0; load < loads; load++) {
    // Both loads end at the same running server, so the difference is the proxy's share. Taking
    // turns spreads other work of the machine over both.
    ours.push(await timePageLoad(browser, `http://localhost:${getProxyPort(id, studio.env)}`));
    bare.push(await timePageLoad(browser, `http://localhost:${getAppPort(id, studio.env)}`));
  }
  await studio.request(appContracts.stopApp, { appId: id });
  const what = "the scaffold's page through the proxy | its own server";
  return { what, ours: median(ours), bare: median(bare), unit: "ms", aim: 1.2 };
}

async function measureFloods(studio: Studio): Promise<Figure[]> {
  const app = await studio.seedApp("Flood");
  // The flood waits for a signal, so that the page can be shown first. The callback of the empty
  // write comes after the lines before it were written, and the last line follows 200 ms later,
  // apart from the flood.
  const flood = `process.on("SIGUSR2", () => {
    for (let line = 1; line <= 100000; line++) console.log("a line of a chatty server, number " + line);
    process.stdout.write("", () => setTimeout(() => console.log("the last line"), 200));
  });`;
  writeFileSync(join(app.folder, "server.cjs"), smallServer("Flood") + flood);
  // "true" is a command that does nothing and succeeds, so there is no installation.
  await studio.request(appContracts.updateAppCommands, {
    appId: app.id,
    installCommand: "true",
    startCommand: `node server.cjs ${getAppPort(app.id, studio.env)}`,
    previewUrl: null,
  });
  const page = await studio.open(`/chat?id=${app.chatId}`);
  // The server has to be running before the signal is sent: without a handler in place, SIGUSR2
  // ends a process.
  await page.frameLocator("iframe[src^='http://localhost']").getByText("Flood").waitFor();
  const serverPid = Number(readFileSync(join(app.folder, "server.pid"), "utf8"));
  const ofServer = await measureFlood(
    studio,
    page,
    "100,000 lines of an app",
    "the last line",
    () => process.kill(serverPid, "SIGUSR2"),
  );

  await page.getByTestId("toggle-terminal-button").click();
  await page.getByText(/^Terminal of .* opened in/).waitFor({ state: "attached" });
  // Each line has 79 letters and a line break, so 50,000,000 bytes are 625,000 lines. The sum is
  // worked out by the shell: the typed command shows "end-$((1+1))", and "end-2" appears with the
  // output alone. Written out, it would end the measurement at once.
  const line = `yes ${"x".repeat(79)} | head -c 50000000; echo; echo end-$((1+1))`;
  await page.keyboard.type(line);
  const ofShell = await measureFlood(studio, page, "50 MB through a terminal", "end-2", () =>
    page.keyboard.press("Enter"),
  );
  return [...ofServer, ...ofShell];
}

async function measureFlood(
  studio: Studio,
  page: Page,
  what: string,
  lastText: string,
  begin: () => unknown,
): Promise<Figure[]> {
  // The kernel gives the resident memory in kB: 204,800 becomes 200 MB. The /proc folder exists on
  // Linux, so the floods can't be measured elsewhere.
  const memory = () =>
    Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${studio.host.pid}/status`, "utf8"))?.[1]) /
    1024;
  await wait(1_000);
  const before = memory();
  let most = before;
  // Looks every 50 ms, so a shorter peak between two looks can be missed.
  const timer = setInterval(() => (most = Math.max(most, memory())), 50);
  const { channel } = systemContracts.getAppVersion;
  // Not awaited here: the page has to be sending requests before the flood begins, and the promise
  // resolves when the last text is shown.
  const longest = page.evaluate(longestRequestUntil, { channel, lastText });
  const time = await timed(() => Promise.all([longest, begin()]));
  clearInterval(timer);
  return [
    { what, ours: time, unit: "ms" },
    { what: "  longest request of the window meanwhile", ours: await longest, unit: "ms", aim: 50 },
    { what: "  growth of the host's memory", ours: most - before, unit: "MB" },
  ];
}

/** Runs in the page, and so counts what the window takes to show the output as well. */
async function longestRequestUntil({ channel, lastText }: { channel: string; lastText: string }) {
  // The text must not be on the page beforehand, or the loop ends at once with 0. The function is
  // sent to the page as source, so it can't use this module's variables and gets both values as an
  // argument.
  let longest = 0;
  while (!document.body.textContent.includes(lastText)) {
    const sent = performance.now();
    await globalThis.hostBridge?.ipc.invoke(channel);
    // One request is under way at a time, with a pause of 10 ms after each, so a host that is busy
    // for 80 ms shows up as one long request and not as a queue.
    longest = Math.max(longest, performance.now() - sent);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  return longest;
}
