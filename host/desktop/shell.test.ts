/*
 * Follows one call from a page's script to a handler in the host, with a shell started directly by
 * `startShell` on a display of its own. The page's folder also holds the browser's data, and is
 * removed at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildBridgeScripts } from "#bridge/bridge-script/build.ts";
import { startShell } from "./shell.ts";
import { startTestDisplay, type TestDisplay } from "./test-display.ts";

let display: TestDisplay;
let folder: string;
let shell: Awaited<ReturnType<typeof startShell>>;

beforeAll(async () => {
  display = await startTestDisplay();
  // Has to be set before `startShell`, which on Linux runs without a visible window when it finds
  // no display.
  process.env.DISPLAY = display.name;
  folder = mkdtempSync(join(tmpdir(), "shell-"));
  writeFileSync(join(folder, "index.html"), "<!doctype html><title>Page</title>");
  shell = await startShell({
    name: "Morvint Studio",
    userData: join(folder, "data"),
    crashDumps: join(folder, "crashes"),
    exit() {},
    pageDir: folder,
    entry: "index.html",
    bridge: {
      scripts: await buildBridgeScripts(),
      channels: { invokeChannels: ["echo"], sendChannels: [], receiveChannels: [] },
    },
  });
}, 30_000);

afterAll(async () => {
  shell.quit();
  await display.stop();
  // `quit` isn't awaited, so files may still change while the folder is removed; hence the
  // retries.
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test("a window loads the page, and its request reaches the host", async () => {
  // Registered before the page loads, because the page calls as soon as its script runs.
  const request = new Promise((resolve) => {
    shell.ipc.handle("echo", ({ senderFrame }, value) => resolve([senderFrame?.url, value]));
  });
  // Replaces the entry page before any window has loaded it.
  writeFileSync(
    join(folder, "index.html"),
    `<!doctype html><script>hostBridge.ipc.invoke("echo", new Date(5))</script>`,
  );
  const window = await shell.createWindow({
    title: "Morvint Studio",
    width: 960,
    height: 700,
    minWidth: 800,
    minHeight: 500,
  });
  await window.page.load();
  expect(await request).toEqual([shell.packagedUrl, new Date(5)]);
});
