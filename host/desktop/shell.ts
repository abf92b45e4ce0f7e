import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { ChannelLists } from "#bridge/bridge-script/channel-lists.ts";
import type { BridgeScripts, ViewScripts } from "#bridge/bridge-script/settings.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppDataMove, uniteAppData, storagePartitioning } from "./app-data.ts";
import { BrowserNotFoundError, type BrowserPath, findBrowser } from "./browser-path.ts";
import { BrowserKeeper } from "./browser/browser-keeper.ts";
import type { WindowBrowser } from "./browser/mac-browser.ts";
import { hostRules, pageOrigin } from "./server/access.ts";
import { PageServer } from "./server/page-server.ts";
import { expireCookies } from "./session-data.ts";
import type { BrowserCommands, Shell } from "./types.ts";

// Whatever this file imports delays the browser's start. The rest is in desktop-shell.ts.

const logger = createLogger("desktop");

export interface ShellOptions {
  /** The product's name, as people see it. */
  name: string;
  userData: string;
  crashDumps: string;
  /** The built window page, and its entry file in there. */
  pageDir: string;
  entry: string;
  /** In development, the server that gives the page instead. */
  pageServer?: URL;
  /**
   * The scripts that each page runs before its own, and the channels that they let through. These
   * have time until the browser runs.
   */
  bridge: { scripts: BridgeScripts; channels: ChannelLists | Promise<ChannelLists> };
  /** A PNG file of 512 pixels. */
  icon: string;
  /** Called when the first embedded view opens. */
  readViewScripts(): ViewScripts;
  /** Called at the first start after an earlier version. */
  readAppDataMove(): Promise<AppDataMove>;
  /** A browser that the user has chosen; else the first that is found. */
  browserPath?: string;
  /** Runs without a visible window; so it does anyway where there is no display. */
  headless?: boolean;
  /** Lets test tools attach to the browser; the port stands in its "DevToolsActivePort" file. */
  openToTests?: boolean;
  /** Ends this process after the shell has quit. */
  exit?(code: number): void;
}

/**
 * Starts the browser that renders the windows, and returns before it runs: see `Shell.started`.
 * Fails with a `BrowserNotFoundError` without one.
 */
export async function startShell(options: ShellOptions): Promise<Shell> {
  const installed = findBrowser(options.browserPath);
  if (!installed) throw new BrowserNotFoundError();
  const { confirm, ...program } = await browserForWindows(installed, options);
  mkdirSync(options.crashDumps, { recursive: true });

  const server = new PageServer({
    pageDir: options.pageDir,
    entry: options.entry,
    pageServer: options.pageServer,
  });
  const profile = join(options.userData, "browser");
  const { crashDumps } = options;
  const isUnited = await uniteAppData({ ...program, profile, crashDumps }, options.readAppDataMove);
  const browser = new BrowserKeeper({
    ...program,
    profile,
    crashDumps,
    hostRules: hostRules(await server.listen()),
    headless: options.headless ?? !hasDisplay(),
    openToTests: options.openToTests ?? false,
    disabledFeatures: [
      // Modules that are fetched in the background are compiled at every start, despite the code cache.
      "BackgroundResourceFetch",
      ...(isUnited ? [storagePartitioning] : []),
    ],
    // Lets the preview keep the app's page, and all frames in it, from taking what the user types.
    enabledFeatures: ["BlockingFocusWithoutUserActivation"],
    hold: (url) => server.hold(url),
    prepareWindows: (started) =>
      Promise.all([
        started.send("Storage.setCookies", { cookies: [server.access.cookie] }),
        expireCookies(started, (cookie) => server.access.isPlanted(cookie)),
        ...grantedPermissions.map((name) => grantToPage(started, name)),
      ]),
  });
  const [{ DesktopShell }, channels] = await Promise.all([
    import("./desktop-shell.ts"),
    options.bridge.channels,
  ]);
  const viewProgram = installed.path;
  const onWindowLoaded = confirm;
  return new DesktopShell({ ...options, viewProgram, onWindowLoaded }, channels, server, browser);
}

async function browserForWindows(
  installed: BrowserPath,
  { userData, icon }: ShellOptions,
): Promise<WindowBrowser> {
  if (process.platform !== "darwin" || installed.name === "configured")
    return { program: installed.path, flags: [], confirm() {} };
  const { chooseWindowBrowser } = await import("./browser/mac-browser.ts");
  return await chooseWindowBrowser(installed, join(userData, "browser-copy"), { icon });
}

// The page asks for these by the web's own means, and the product is trusted with them. They hold for
// its frames too, as far as a frame's "allow" lets them; notifications know no such limit.
const grantedPermissions = ["microphone", "clipboard-read", "clipboard-write"];

async function grantToPage(browser: BrowserCommands, name: string): Promise<void> {
  const permission = { permission: { name }, setting: "granted", origin: pageOrigin } as const;
  // A browser that knows no such permission will ask the user.
  await browser
    .send("Browser.setPermission", permission)
    .catch((error: unknown) => logger.warn("No permission granted:", name, error));
}

function hasDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  const isMissing = process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY;
  if (isMissing) logger.warn("There is no display: Morvint Studio runs without a visible window.");
  return !isMissing;
}
