import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { readlink, rm } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { isDiskFull } from "#host/base/disk-space.ts";
import { assertRecentBrowser } from "../browser-path.ts";
import { openAppWindow } from "./app-window.ts";
import { ProtocolClient } from "./protocol-client.ts";
import { type ProfileOptions, seedPreferences } from "./preferences.ts";

/** By this name a Linux desktop tells our windows from those of the browser itself. */
export const windowClass = "morvint-studio";

export interface BrowserOptions extends ProfileOptions {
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
  /** Added to the command line. */
  flags?: string[];
  /** Switched off besides those that no browser of ours has. */
  disabledFeatures?: string[];
  enabledFeatures?: string[];
  /** The first commands to the browser; it is ready when they have succeeded. */
  prepare?(client: ProtocolClient): Promise<unknown>;
}

export interface BrowserProcess {
  readonly client: ProtocolClient;
  /** Opens a window without tabs. */
  openAppWindow(url: string): Promise<void>;
  /** Settles when the process has ended, whoever ended it. */
  readonly exited: Promise<BrowserExit>;
  stop(): Promise<void>;
}

/** How a browser ended: either the code or the signal is null. */
export interface BrowserExit {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

const stopTimeout = 3_000;
const profileTimeout = 5_000;

/**
 * Else a page can have any address requested by `<link rel="prerender">`: no rule for the page covers that, and
 * the preferences against preloading don't either.
 */
const noPreloading = "NoStatePrefetchHoldback";

const backgroundFeatures = [
  // Describes every form to the browser's maker, and keeps trying while there is no network.
  "AutofillServerCommunication",
  // Keeps waking a thread in every process, for statistics.
  "EnableHangWatcher",
];

const rightsFlags = [
  // The browser's sandbox does not run for root.
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  // An administrator's browser on Windows would start itself anew without those rights, and without
  // our pipe.
  ...(process.platform === "win32" ? ["--do-not-de-elevate"] : []),
];

/**
 * A crash leaves the browser's lock, and a backup may hold it. It names the computer: on a new one, or after that
 * was renamed, the browser opens nothing but a question whether another computer uses the profile.
 */
async function releaseFromOtherComputer(profile: string): Promise<void> {
  const lock = join(profile, "SingletonLock");
  const owner = await readlink(lock).catch(() => null);
  if (owner === null || owner.replace(/-\d+$/, "") === hostname()) return;
  await rm(lock, { force: true });
}

/** The browser would have lost what its profile holds. */
export class NoRoomForBrowserError extends Error {
  override name = "NoRoomForBrowserError";

  constructor() {
    super(
      "The disk is full. Delete something that you don't need, and start Morvint Studio again.",
    );
  }
}

/**
 * A browser that finds no room to open its storage deletes that and begins anew: all that the user has entered
 * in his apps would be gone.
 */
export function assertRoomFor(profile: string): void {
  if (existsSync(join(profile, "Default")) && isDiskFull(profile))
    throw new NoRoomForBrowserError();
}

/** Starts the browser without a window; it ends with this process, however that ends. */
export async function startBrowser(options: BrowserOptions): Promise<BrowserProcess> {
  assertRoomFor(options.profile);
  await releaseFromOtherComputer(options.profile);
  const deadline = performance.now() + profileTimeout;
  for (;;) {
    seedPreferences(options.profile, options);
    const browser = await tryToStart(options);
    if (browser) return browser;
    // The browser of an earlier run may need a moment to let go of the profile.
    if (performance.now() > deadline)
      throw new Error("Another browser process uses the profile of Morvint Studio.");
    await wait(200);
  }
}

/**
 * Where the browser lacks the user's language, such as Kyrgyz or Georgian, it would be American: of the 5th of June,
 * typed into a date field, it would make the 6th of May. So it would for a German whose system speaks English.
 */
function languageEnv(env = process.env): NodeJS.ProcessEnv {
  const named = [env.LANGUAGE, env.LC_ALL, env.LC_MESSAGES, env.LANG].find(Boolean) ?? "";
  const country = [env.LC_ALL, env.LC_TIME, env.LANG].find(Boolean) ?? "";
  const isAmerican = !/^[a-z]/.test(country) || /_(?:PH|US)\b/.test(country);
  if (isAmerican || !/^[a-z]/.test(named)) return {};
  const american = /(?<=^|:)en(?:_US[^:]*)?(?=:|$)/;
  return { LANGUAGE: `${named}:en`.replace(american, "en_GB:$&") };
}

/** Returns null when another process holds the profile. */
async function tryToStart(options: BrowserOptions): Promise<BrowserProcess | null> {
  const { program, profile, crashDumps, hostRules, headless, openToTests } = options;
  const child = spawn(
    program,
    [
      `--user-data-dir=${profile}`,
      `--host-resolver-rules=${hostRules}`,
      "--remote-debugging-pipe",
      "--no-startup-window",
      `--class=${windowClass}`,
      "--no-first-run",
      "--no-default-browser-check",
      "--hide-crash-restore-bubble",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--disable-quic",
      // Otherwise it keeps what users enter in their apps for up to minutes in memory alone: a power cut would take it.
      "--enable-aggressive-domstorage-flushing",
      `--disable-features=${[...backgroundFeatures, ...(options.disabledFeatures ?? [])].join()}`,
      `--enable-features=${[noPreloading, ...(options.enabledFeatures ?? [])].join()}`,
      ...rightsFlags,
      ...(options.flags ?? []),
      ...(headless ? ["--headless=new"] : []),
      ...(openToTests ? ["--remote-debugging-port=0"] : []),
    ],
    {
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      env: { ...process.env, ...languageEnv(), BREAKPAD_DUMP_LOCATION: crashDumps },
    },
  );
  const exited = exitOf(child);
  const lastWords = keepLastWords(child.stderr as Readable);
  const client = new ProtocolClient({
    output: child.stdio[3] as Writable,
    input: child.stdio[4] as Readable,
  });
  try {
    const [{ product }] = await Promise.all([
      client.send("Browser.getVersion"),
      options.prepare?.(client),
    ]);
    assertRecentBrowser(product);
  } catch (error) {
    if (!client.isClosed) {
      child.kill();
      throw error;
    }
    const exit = await exited;
    if (exit.exitCode === 0) return null;
    throw new Error(startFailure(exit, lastWords()), { cause: error });
  }
  return {
    client,
    exited,
    async openAppWindow(url) {
      if (client.isClosed) throw new Error("The browser has gone.");
      if (headless) await client.send("Target.createTarget", { url, newWindow: true });
      else await openAppWindow({ program, profile, flags: rightsFlags, url });
    },
    stop: () => stop(child, client),
  };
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
