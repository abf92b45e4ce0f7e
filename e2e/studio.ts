import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { type Browser, chromium, type Page } from "@playwright/test";
import { startTestDisplay, type TestDisplay } from "../host/desktop/test-support/test-display.ts";

const root = join(import.meta.dirname, "..");

/** The built application on a display and in a home of its own, seen as a user sees it. */
export class Studio {
  readonly home: string;
  readonly userData: string;
  readonly #display: TestDisplay;
  #host: ChildProcess | null = null;
  #browser: Browser | null = null;

  private constructor(display: TestDisplay, home: string) {
    this.#display = display;
    this.home = home;
    this.userData = join(home, ".config", "morvint-studio");
  }

  static async start(args: string[] = []): Promise<Studio> {
    const studio = new Studio(
      await startTestDisplay(),
      mkdtempSync(join(tmpdir(), "morvint-e2e-")),
    );
    try {
      await studio.launch(args);
      return studio;
    } catch (error) {
      await studio.stop();
      throw error;
    }
  }

  /** The environment of the host, and of whatever a test starts beside it. */
  get env(): NodeJS.ProcessEnv {
    return {
      ...process.env,
      NODE_ENV: "production",
      E2E_TEST_BUILD: "true",
      VITEST: undefined,
      HOME: this.home,
      XDG_CONFIG_HOME: join(this.home, ".config"),
      XDG_DATA_HOME: join(this.home, ".local", "share"),
      DISPLAY: this.#display.name,
    };
  }

  get host(): ChildProcess {
    if (!this.#host) throw new Error("The host does not run.");
    return this.#host;
  }

  /** Starts the host, also again after it has ended; its data stays. */
  async launch(args: string[] = []): Promise<void> {
    const profile = join(this.userData, "browser");
    forgetBrowser(profile);
    this.#host = spawn(process.execPath, [join(root, "dist", "host", "main.js"), ...args], {
      cwd: this.home,
      env: this.env,
      stdio: ["ignore", "ignore", "ignore"],
    });
    this.#browser = await connectToBrowser(profile);
    await waitUntil("a window opens", () => this.windows().length > 0);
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

  log(): string {
    return readFileSync(join(this.userData, "logs", "main.log"), "utf8");
  }

  /** Ends the host as a user does who quits; answers its exit code. */
  async quit(): Promise<number | null> {
    const { host } = this;
    this.#host = null;
    if (host.exitCode !== null || host.signalCode !== null) return host.exitCode;
    const exited = once(host, "exit") as Promise<[number | null]>;
    host.kill("SIGTERM");
    const [code] = await exited;
    return code;
  }

  async stop(): Promise<void> {
    if (this.#host) await this.quit();
    await this.#display.stop();
    rmSync(this.home, { recursive: true, force: true, maxRetries: 10 });
  }
}

const portFile = (profile: string) => join(profile, "DevToolsActivePort");

/** To be called before a browser starts with a profile that another one has used. */
export function forgetBrowser(profile: string): void {
  rmSync(portFile(profile), { force: true });
}

/** Attaches to the browser that starts with the profile. */
export async function connectToBrowser(profile: string): Promise<Browser> {
  const file = portFile(profile);
  // The file is there a moment before it is filled.
  const port = () => (existsSync(file) ? readFileSync(file, "utf8").split("\n", 1)[0] : "");
  await waitUntil("the browser listens", () => port() !== "");
  return await chromium.connectOverCDP(`http://127.0.0.1:${port()}`);
}

export async function waitUntil(what: string, isTrue: () => boolean, timeoutMs = 15_000) {
  const deadline = performance.now() + timeoutMs;
  while (!isTrue()) {
    if (performance.now() > deadline) throw new Error(`Waited in vain: ${what}.`);
    await wait(25);
  }
}
