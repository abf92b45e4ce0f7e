import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { ProtocolClient } from "./protocol-client.ts";
import { seedPreferences } from "./preferences.ts";

export interface BrowserOptions {
  program: string;
  /** Belongs to this process alone while it runs. */
  profile: string;
  /** Minidumps of crashed processes go here. */
  crashDumps: string;
  /** Where host names lead, in the browser's own notation. */
  hostRules: string;
  /** Runs without a display; no window is ever seen. */
  headless: boolean;
  /** Opens a port besides the pipe. */
  openToTests: boolean;
}

export interface BrowserProcess {
  readonly client: ProtocolClient;
  /** Opens a window without tabs. */
  openAppWindow(url: string): Promise<void>;
  /** Settles when the process has ended, whoever ended it. */
  readonly exited: Promise<BrowserExit>;
  stop(): Promise<void>;
}

/** One of the two is null. */
export interface BrowserExit {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

const appWindowTimeout = 3_000;
const stopTimeout = 3_000;
const profileTimeout = 5_000;

// The browser's sandbox does not run for root.
const sandboxFlags = process.getuid?.() === 0 ? ["--no-sandbox"] : [];

/** Starts the browser without a window; it ends with this process, however that ends. */
export async function startBrowser(options: BrowserOptions): Promise<BrowserProcess> {
  seedPreferences(options.profile);
  const deadline = performance.now() + profileTimeout;
  for (;;) {
    const browser = await tryToStart(options);
    if (browser) return browser;
    // The browser of an earlier run may need a moment to let go of the profile.
    if (performance.now() > deadline)
      throw new Error("Another browser process uses the profile of Morvint Studio.");
    await wait(200);
  }
}

/** Answers null when another process holds the profile. */
async function tryToStart(options: BrowserOptions): Promise<BrowserProcess | null> {
  const { program, profile, crashDumps, hostRules, headless, openToTests } = options;
  const child = spawn(
    program,
    [
      `--user-data-dir=${profile}`,
      `--host-resolver-rules=${hostRules}`,
      "--remote-debugging-pipe",
      "--no-startup-window",
      "--class=morvint-studio",
      "--no-first-run",
      "--no-default-browser-check",
      "--hide-crash-restore-bubble",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--disable-quic",
      ...sandboxFlags,
      ...(headless ? ["--headless=new"] : []),
      ...(openToTests ? ["--remote-debugging-port=0"] : []),
    ],
    {
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      env: { ...process.env, BREAKPAD_DUMP_LOCATION: crashDumps },
    },
  );
  const exited = exitOf(child);
  const lastWords = keepLastWords(child.stderr as Readable);
  const client = new ProtocolClient({
    output: child.stdio[3] as Writable,
    input: child.stdio[4] as Readable,
  });
  const exitedEarly = await Promise.race([
    exited,
    client.send("Browser.getVersion").then(
      () => null,
      () => exited,
    ),
  ]);
  if (exitedEarly?.exitCode === 0) return null;
  if (exitedEarly) throw new Error(startFailure(exitedEarly, lastWords()));
  return {
    client,
    exited,
    openAppWindow: (url) =>
      headless
        ? client.send("Target.createTarget", { url, newWindow: true }).then(() => {})
        : openAppWindow({ program, profile, url, isRunning: () => !client.isClosed }),
    stop: () => stop(child, client),
  };
}

/** A second start of the program hands the window over to the running one and exits. */
async function openAppWindow(options: {
  program: string;
  profile: string;
  url: string;
  isRunning(): boolean;
}): Promise<void> {
  const { program, profile, url, isRunning } = options;
  if (!isRunning()) throw new Error("The browser has gone.");
  const starter = spawn(
    program,
    // Without the test type, every window complains about the rules for host names.
    [`--user-data-dir=${profile}`, "--test-type", ...sandboxFlags, `--app=${url}`],
    { stdio: "ignore" },
  );
  // When the running browser has died meanwhile, this one becomes a browser that nobody drives.
  const timer = setTimeout(() => starter.kill("SIGKILL"), appWindowTimeout);
  const { exitCode } = await exitOf(starter);
  clearTimeout(timer);
  if (exitCode !== 0) throw new Error(`The browser opened no window (exit code ${exitCode}).`);
}

async function exitOf(child: ChildProcess): Promise<BrowserExit> {
  const [exitCode, signal] = (await once(child, "exit")) as [number | null, NodeJS.Signals | null];
  return { exitCode, signal };
}

async function stop(child: ChildProcess, client: ProtocolClient): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, "exit");
  const timer = setTimeout(() => child.kill("SIGKILL"), stopTimeout);
  client.send("Browser.close").catch(() => child.kill());
  await exited;
  clearTimeout(timer);
}

function keepLastWords(output: Readable): () => string {
  let text = "";
  output.setEncoding("utf8").on("data", (chunk: string) => {
    text = (text + chunk).slice(-2_000);
  });
  return () => text.trim();
}

function startFailure({ exitCode, signal }: BrowserExit, output: string): string {
  return output.includes("disallowed by the system admin")
    ? "A policy of this computer forbids Morvint Studio to drive the browser (remote debugging)."
    : `The browser did not start (${signal ?? `exit code ${exitCode}`}). ${output}`;
}
