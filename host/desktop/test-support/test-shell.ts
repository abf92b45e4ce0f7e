/*
 * Gives the tests of one file a running shell and the means to act in its page. `start` sets up
 * display, folder and browser in that order, and leaves their teardown to a closure that `stop`
 * runs. A window has to be opened before `withPage` or `inPage` can find a page. Both attach to
 * the browser anew for each call and let go of it afterwards, so no connection is kept between
 * calls.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { buildBridgeScripts } from "#bridge/bridge-script/build.ts";
import { deleteMeanwhile } from "#testing/processes.ts";
import { pageOrigin } from "../server/access.ts";
import { type ShellOptions, startShell } from "../shell.ts";
import { attachToBrowser } from "./patient-browser.ts";
import { startTestDisplay } from "./test-display.ts";
import type { Shell, ShellWindow } from "../types.ts";

/** A shell with real windows on a display of its own, for the tests of one file. */
export class TestShell {
  readonly shell: Shell;
  readonly options: ShellOptions;
  readonly #end: () => Promise<void>;

  private constructor(shell: Shell, options: ShellOptions, end: () => Promise<void>) {
    this.shell = shell;
    this.options = options;
    this.#end = end;
  }

  /** `html` is the entry page; channels named "echo", "fail" and so on are let through. */
  static async start(html: string): Promise<TestShell> {
    const display = await startTestDisplay();
    // Holds for the whole process, and `startShell` reads it to decide whether windows can be
    // visible.
    process.env.DISPLAY = display.name;
    const folder = mkdtempSync(join(tmpdir(), "morvint-shell-"));
    const scripts = await buildBridgeScripts();
    const options: ShellOptions = {
      name: "Morvint Studio",
      userData: join(folder, "data"),
      crashDumps: join(folder, "crashes"),
      pageDir: join(folder, "page"),
      entry: "index.html",
      icon: "",
      bridge: {
        scripts,
        channels: {
          invokeChannels: ["echo", "fail", "nobody"],
          sendChannels: ["note"],
          receiveChannels: ["event"],
        },
      },
      readViewScripts: () => scripts,
      readAppDataMove: async () => ({ script: scripts.moveAppData, origins: [] }),
      openToTests: true,
      exit() {},
    };
    mkdirSync(options.pageDir);
    writeFileSync(join(options.pageDir, options.entry), html);
    const shell = await startShell(options);
    // `startShell` returns before the browser runs. If that fails, there is no `TestShell` yet
    // whose `stop` could end the display, so it ends here.
    await shell.started().catch(async (error: unknown) => {
      await display.stop();
      throw error;
    });
    return new TestShell(shell, options, async () => {
      // Listens before quitting, so the event can't be missed. The display has to outlast the
      // browser, and the folder goes last.
      const quit = new Promise((resolve) => shell.on("quit", resolve));
      shell.quit();
      await quit;
      await display.stop();
      deleteMeanwhile(folder);
    });
  }

  stop(): Promise<void> {
    return this.#end();
  }

  async openWindow(): Promise<ShellWindow> {
    const size = { width: 900, height: 600, minWidth: 800, minHeight: 500 };
    const window = await this.shell.createWindow({ title: "Test", ...size });
    await window.page.load();
    return window;
  }

  /** The page at an address, else that of the only window, to be used as a person uses it. */
  async withPage<T>(act: (page: Page) => Promise<T>, address = pageOrigin): Promise<T> {
    // Lies in the browser's profile, and is there because of `openToTests`. Its first line is the
    // port.
    const portFile = join(this.options.userData, "browser", "DevToolsActivePort");
    const [port] = readFileSync(portFile, "utf8").split("\n");
    const browser = await attachToBrowser(port ?? "");
    try {
      const pages = browser.contexts().flatMap((context) => context.pages());
      // Compares the beginning only, so the page is still found after it has changed its route.
      const page = pages.find((one) => one.url().startsWith(address));
      if (!page) throw new Error(`No window shows ${address}`);
      return await act(page);
    } finally {
      // Ends this connection; a browser that was attached to keeps running.
      await browser.close();
    }
  }

  /** Runs a script in that page and returns what it returns. */
  inPage(script: string): Promise<unknown> {
    // The async function lets a script use `await` and `return`. The result has to be something
    // that Playwright can serialize.
    return this.withPage((page) => page.evaluate(`(async () => { ${script} })()`));
  }
}
