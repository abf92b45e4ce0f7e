import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Browser, Page } from "@playwright/test";
import { appContracts } from "#bridge/contracts/app.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import type { ContractInput, ContractOutput, IpcContract } from "#bridge/shared/contract.ts";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { boxPath } from "#host/desktop/server/paths.ts";
import { attachToBrowser, patienceMs } from "#host/desktop/test-support/patient-browser.ts";
import { startTestDisplay, type TestDisplay } from "#host/desktop/test-support/test-display.ts";
import { type AppPorts, reserveAppPorts } from "#testing/ports.ts";
import { deleteMeanwhile } from "#testing/processes.ts";
import { quickStarts } from "#testing/quick-starts.ts";
import {
  giveInstalledPackages,
  giveManagedPnpm,
  packageRegistryEnv,
  sharedStoreEnv,
} from "#testing/scaffold.ts";

const root = join(import.meta.dirname, "..");

/** As `npm start` sets it. */
const compileCache = join(root, "node_modules", ".cache", "host");

/** Only these reach the host: a developer's own environment may hold real keys. */
const inheritedVariables = /^(LANG|LC_ALL|TZ|TMPDIR|USER|SHELL|NODE_EXTRA_CA_CERTS|SSL_CERT_FILE)$/;

export interface StudioOptions {
  /** A test build handles test-only channels and keeps secrets readable. */
  mode?: "production" | "test";
  /** Added to the host's environment, such as the addresses of local services. */
  env?: Record<string, string>;
  /** For the command line of the first launch. */
  args?: string[];
  /** For the Node that runs the host. */
  nodeFlags?: string[];
  /** Added to the browser's command line. */
  browserFlags?: string[];
  /** Runs in each page before its own code. */
  pageScript?: () => void;
  /** What the settings file holds at the first launch. */
  settings?: ContractInput<typeof settingsContracts.setUserSettings>;
  /** Prepares the home folder before the first launch. */
  prepare?(studio: Studio): Promise<void> | void;
}

/** The built application on a display and in a home of its own, seen as a user sees it. */
export class Studio {
  readonly home = mkdtempSync(join(tmpdir(), "morvint-e2e-"));
  readonly userData: string;
  /** The environment of the host, and of whatever a test starts beside it. */
  readonly env: NodeJS.ProcessEnv;
  readonly #display: TestDisplay;
  readonly #ports: AppPorts;
  readonly #nodeFlags: string[];
  readonly #pageScript: (() => void) | undefined;
  #host: ChildProcess | null = null;
  #browser: Browser | null = null;

  private constructor(display: TestDisplay, ports: AppPorts, options: StudioOptions) {
    this.#ports = ports;
    this.#display = display;
    this.#nodeFlags = options.nodeFlags ?? [];
    this.#pageScript = options.pageScript;
    const name = options.mode === "test" ? "morvint-studio-test" : "morvint-studio";
    this.userData = join(this.home, ".config", name);
    const inherited = Object.entries(process.env).filter(([key]) => inheritedVariables.test(key));
    this.env = {
      ...Object.fromEntries(inherited),
      ...packageRegistryEnv(),
      ...sharedStoreEnv,
      ...ports.env,
      PATH: searchPathWithoutProject(),
      HOME: this.home,
      XDG_CONFIG_HOME: join(this.home, ".config"),
      XDG_DATA_HOME: join(this.home, ".local", "share"),
      DISPLAY: display.name,
      MORVINT_BROWSER: writeBrowserWrapper(this.home, options.browserFlags ?? []),
      ...(options.mode === "test" && { E2E_TEST_BUILD: "true" }),
      ...options.env,
    };
  }

  static async start(options: StudioOptions = {}): Promise<Studio> {
    const studio = new Studio(await startTestDisplay(), await reserveAppPorts(), options);
    try {
      await giveManagedPnpm(studio.userData);
      if (options.settings) {
        const settings = { hasRunBefore: false, ...options.settings };
        writeFileSync(join(studio.userData, "user-settings.json"), JSON.stringify(settings));
      }
      await options.prepare?.(studio);
      await studio.launch(options.args);
      return studio;
    } catch (error) {
      console.error(studio.log());
      await studio.stop();
      throw error;
    }
  }

  get host(): ChildProcess {
    if (!this.#host) throw new Error("The host does not run.");
    return this.#host;
  }

  /** Starts the host, also again after it has ended; its data stays. */
  async launch(args: string[] = []): Promise<void> {
    await this.launchHidden(args);
    await waitUntil("a window opens", () => this.windows().length > 0);
  }

  /** As `launch`, for a start that opens no window. */
  async launchHidden(args: string[]): Promise<void> {
    const profile = join(this.userData, "browser");
    forgetBrowser(profile);
    this.#host = this.spawnHost(args);
    this.#browser = await connectToBrowser(profile);
    if (this.#pageScript) await this.#browser.contexts()[0]?.addInitScript(this.#pageScript);
  }

  /** Runs the program as a user does; while a host runs, this is a second instance. */
  spawnHost(args: string[] = []): ChildProcess {
    const main = join(root, "dist", "host", "main.js");
    return spawn(process.execPath, [...this.#nodeFlags, main, ...args], {
      cwd: this.home,
      env: { ...this.env, ...quickStarts(), NODE_COMPILE_CACHE: compileCache },
      stdio: "ignore",
    });
  }

  /** Pages of the product's windows, the oldest first. */
  windows(): Page[] {
    const contexts = this.#browser?.contexts() ?? [];
    return contexts
      .flatMap((context) => context.pages())
      .filter((page) => page.url().startsWith("http://morvint-studio.localhost/"));
  }

  async window(index = 0): Promise<Page> {
    await waitUntil(`window ${index + 1} opens`, () => this.windows().length > index);
    const page = this.windows()[index];
    if (!page) throw new Error("The window has closed.");
    return page;
  }

  /** Sends a request from the first window. Its screens do not refresh what `originHandles` names. */
  async request<C extends IpcContract>(
    contract: C,
    input: ContractInput<C>,
  ): Promise<ContractOutput<C>> {
    // A message box has no connection to the host, and may be gone in a moment.
    const findPage = () => this.windows().find((page) => !page.url().includes(boxPath));
    await waitUntil("the first window opens", () => findPage() !== undefined);
    const page = findPage()!;
    await page.waitForFunction(() => globalThis.hostBridge);
    const result = await page.evaluate(
      ([channel, value]) => globalThis.hostBridge?.ipc.invoke(channel as string, value),
      [contract.channel, input as unknown],
    );
    return result as ContractOutput<C>;
  }

  /** Changes settings, and reloads the first window: better give `settings` before the first launch. */
  async seedSettings(
    settings: ContractInput<typeof settingsContracts.setUserSettings>,
  ): Promise<void> {
    await this.request(settingsContracts.setUserSettings, settings);
    await (await this.window()).reload();
  }

  /** Creates an app from the scaffold, with its first chat and its packages. */
  async seedApp(name: string) {
    const app = await this.#createApp(name);
    await giveInstalledPackages(app.folder);
    return app;
  }

  /**
   * As `seedApp`, where neither packages nor a preview are needed. When its chat is opened nothing
   * starts, which spares some twenty seconds of the processor's time.
   */
  async seedIdleApp(name: string) {
    const app = await this.#createApp(name);
    const commands = { installCommand: "true", startCommand: "true", previewUrl: null };
    await this.request(appContracts.updateAppCommands, { appId: app.id, ...commands });
    return app;
  }

  async #createApp(name: string) {
    const { app, chatId } = await this.request(appContracts.createApp, { name });
    const folder = app.resolvedPath;
    const git = (...args: string[]) =>
      execFileSync("git", args, { cwd: folder, encoding: "utf8", env: this.env }).trim();
    return { id: app.id, chatId, folder, git };
  }

  /** Goes to a route in the first window, such as "/chat?id=1". */
  async open(path: string): Promise<Page> {
    const page = await this.window();
    await page.locator("main").first().waitFor();
    // The window refuses to load any address but its entry page; its router follows the history.
    await page.evaluate(`history.pushState({}, "", ${JSON.stringify(path)})`);
    return page;
  }

  /**
   * Runs a function in the first window while Playwright is disconnected; pages from before are
   * closed afterwards. Playwright turns on the network inspector, for which the page copies out
   * every message of the host. That takes longer than to receive it, and no user's window does it.
   */
  async evaluateUninspected<Input, Result>(
    run: (input: Input) => Promise<Result>,
    input: Input,
  ): Promise<Result> {
    const profile = join(this.userData, "browser");
    const page = await this.window();
    const session = await page.context().newCDPSession(page);
    const { targetId } = (await session.send("Target.getTargetInfo")).targetInfo;
    await this.#browser?.close();
    const socket = new WebSocket(`ws://127.0.0.1:${portOf(profile)}/devtools/page/${targetId}`);
    try {
      await once(socket, "open");
      const expression = `(${String(run)})(${JSON.stringify(input)})`;
      const params = { expression, awaitPromise: true, returnByValue: true };
      socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params }));
      const [{ data }] = (await once(socket, "message")) as [{ data: string }];
      const { result } = JSON.parse(data) as {
        result?: { result: { value: Result }; exceptionDetails?: unknown };
      };
      if (!result || result.exceptionDetails) throw new Error(`The page failed: ${data}`);
      return result.result.value;
    } finally {
      socket.close();
      this.#browser = await connectToBrowser(profile);
    }
  }

  log(): string {
    const file = join(this.userData, "logs", "main.log");
    return existsSync(file) ? readFileSync(file, "utf8") : "";
  }

  /** Saves the log and a picture of each window, and returns the folder. */
  async saveEvidence(name: string): Promise<string> {
    const folder = join(root, "test-results", name.replaceAll(/\W+/g, "-").slice(0, 100));
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "main.log"), this.log());
    for (const [index, page] of this.windows().entries()) {
      const path = join(folder, `window-${index + 1}.png`);
      await page.screenshot({ path, timeout: 3_000 }).catch(() => {});
    }
    return folder;
  }

  /** Ends the host as a user does who quits, or by another signal. Returns its exit code. */
  async quit(signal: NodeJS.Signals = "SIGTERM"): Promise<number | null> {
    const { host } = this;
    this.#host = null;
    if (host.exitCode !== null || host.signalCode !== null) return host.exitCode;
    const exited = once(host, "exit") as Promise<[number | null]>;
    host.kill(signal);
    const [code] = await exited;
    return code;
  }

  async stop(): Promise<void> {
    if (this.#host) await this.quit();
    await this.#display.stop();
    this.#ports.release();
    deleteMeanwhile(this.home);
  }
}

/** In production the browser has no debugging port, so a wrapper adds the one that tests attach to. */
function writeBrowserWrapper(home: string, flags: string[]): string {
  const wrapper = join(home, "browser.sh");
  const words = [findBrowser()?.path ?? "chromium", "--remote-debugging-port=0", ...flags];
  const command = words.map((word) => `'${word}'`).join(" ");
  writeFileSync(wrapper, `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o755 });
  return wrapper;
}

/** As a user has it: without this project's Node and tools. */
function searchPathWithoutProject(): string {
  const folders = (process.env.PATH ?? "").split(delimiter);
  return folders.filter((folder) => !folder.includes("node_modules")).join(delimiter);
}

const portFile = (profile: string) => join(profile, "DevToolsActivePort");

/** To be called before a browser starts with a profile that another one has used. */
export function forgetBrowser(profile: string): void {
  rmSync(portFile(profile), { force: true });
}

/** Attaches to the browser that starts with the profile. */
export async function connectToBrowser(profile: string): Promise<Browser> {
  await waitUntil("the browser listens", () => portOf(profile) !== "");
  return attachToBrowser(portOf(profile));
}

/** Empty until the browser listens: the file is there a moment before it is filled. */
function portOf(profile: string): string {
  const file = portFile(profile);
  return existsSync(file) ? (readFileSync(file, "utf8").split("\n", 1)[0] ?? "") : "";
}

export async function waitUntil(what: string, isTrue: () => boolean, timeoutMs = patienceMs) {
  const deadline = performance.now() + timeoutMs;
  while (!isTrue()) {
    if (performance.now() > deadline) throw new Error(`Waited in vain: ${what}.`);
    await wait(25);
  }
}
