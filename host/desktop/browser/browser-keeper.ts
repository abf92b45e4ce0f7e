import { mkdtempSync, rmSync } from "node:fs";
import { constants, tmpdir } from "node:os";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { Emitter } from "../emitter.ts";
import type { BrowserCommands } from "../types.ts";
import { announceTargets, type Target, Targets } from "../windows/target.ts";
import {
  type BrowserExit,
  type BrowserOptions,
  type BrowserProcess,
  NoRoomForBrowserError,
  startBrowser,
} from "./browser-process.ts";

const logger = createLogger("desktop");

type KeeperEvents = {
  /** The browser has died, and every window with it. */
  died: [details: { reason: string; exitCode: number }];
  /** Another browser runs and can show the windows again. */
  replaced: [];
  /** The user has quit it, by its menu on macOS or by logging out. */
  quit: [];
  /** None is started any more, for this reason. */
  lost: [error: unknown];
};

interface KeeperOptions extends Omit<BrowserOptions, "prepare"> {
  /** Keeps the request for a page of our own waiting until the returned function is called. */
  hold(url: string): () => void;
  /** Commands that take long and that only the pages of windows wait for, not the browser's start. */
  prepareWindows(browser: BrowserCommands): Promise<unknown>;
  /** Names the program that is used when the first one does not start. */
  findOther?(): Promise<string>;
}

interface RunningBrowser {
  process: BrowserProcess;
  targets: Targets;
  windowsPrepared: Promise<unknown>;
}

// A browser that dies this often within this time would go on to do so.
const mostDeaths = 3;
const deathWindow = 60_000;

/** Keeps a browser running: when it dies, another one takes its place. */
export class BrowserKeeper implements BrowserCommands {
  #options: KeeperOptions;
  readonly #events = new Emitter<KeeperEvents>();
  readonly on: Emitter<KeeperEvents>["on"] = (event, listener) => this.#events.on(event, listener);
  #running: Promise<RunningBrowser>;
  #deaths: number[] = [];
  #isStopped = false;
  /** Set while the browser can show messages only, in a profile without the user's data. */
  #noRoom: { error: NoRoomForBrowserError; profile: string } | null = null;

  constructor(options: KeeperOptions) {
    this.#options = options;
    this.#running = this.#startFirst();
    // `started` reports it.
    this.#running.catch(() => {});
  }

  /** Fails when the first browser did not start, or found no room for the user's data. */
  async started(): Promise<void> {
    await this.#running;
    if (this.#noRoom) throw this.#noRoom.error;
  }

  readonly send: BrowserCommands["send"] = async (method, ...params) => {
    const { process } = await this.#running;
    return await process.client.send(method, ...params);
  };

  /** Opens a window on a page of our own, which loads after `begin`. */
  async openWindow(path: string): Promise<Target> {
    const { targets, windowsPrepared } = await this.#running;
    return await targets.openWindow(path, windowsPrepared);
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    const running = await this.#running.catch(() => null);
    await running?.process.stop();
    if (this.#noRoom) rmSync(this.#noRoom.profile, { recursive: true, force: true, maxRetries: 3 });
  }

  async #startFirst(): Promise<RunningBrowser> {
    try {
      return await this.#start();
    } catch (error) {
      if (error instanceof NoRoomForBrowserError) {
        const profile = mkdtempSync(join(tmpdir(), "morvint-studio-messages-"));
        this.#noRoom = { error, profile };
        this.#options = { ...this.#options, profile };
        return await this.#start();
      }
      const { findOther } = this.#options;
      if (!findOther || this.#isStopped) throw error;
      logger.warn("Another browser takes the place of the one that did not start:", error);
      this.#options = { ...this.#options, program: await findOther(), flags: [] };
      return await this.#start();
    }
  }

  async #start(): Promise<RunningBrowser> {
    const { hold, prepareWindows, findOther: _, ...options } = this.#options;
    let windowsPrepared: Promise<unknown> = Promise.resolve();
    const process = await startBrowser({
      ...options,
      prepare(client) {
        windowsPrepared = prepareWindows(client).catch((error: unknown) => {
          if (!client.isClosed)
            logger.error("The browser could not be prepared for windows:", error);
        });
        return announceTargets(client);
      },
    });
    void process.exited.then((exit) => this.#replace(exit));
    return { process, targets: new Targets(process, hold), windowsPrepared };
  }

  #replace(exit: BrowserExit): void {
    if (this.#isStopped) return;
    if (exit.exitCode === 0) {
      this.#events.emit("quit");
      return;
    }
    const details = exitDetails(exit);
    logger.error("The browser has died:", details);
    const now = performance.now();
    this.#deaths = [...this.#deaths.filter((time) => now - time < deathWindow), now];
    this.#running =
      this.#deaths.length < mostDeaths
        ? this.#start()
        : Promise.reject(new Error("The browser that draws its windows keeps crashing."));
    this.#events.emit("died", details);
    this.#running.then(
      () => this.#events.emit("replaced"),
      (error: unknown) => {
        logger.error("No browser could be started again:", error);
        this.#events.emit("lost", error);
      },
    );
  }
}

const crashSignals = new Set(["SIGABRT", "SIGBUS", "SIGFPE", "SIGILL", "SIGSEGV", "SIGTRAP"]);

function exitDetails({ exitCode, signal }: BrowserExit): { reason: string; exitCode: number } {
  if (!signal) return { reason: "abnormal-exit", exitCode: exitCode ?? 0 };
  return {
    reason: crashSignals.has(signal) ? "crashed" : "killed",
    exitCode: constants.signals[signal],
  };
}
