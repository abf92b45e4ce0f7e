import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol/types/protocol.d.ts";
import { createLogger } from "#host/base/logging.ts";
import type { BrowserCommands, WindowOptions } from "../types.ts";

export type Bounds = Protocol.Browser.Bounds;
export type WindowState = Protocol.Browser.WindowState;

const logger = createLogger("desktop");

// A desktop may refuse a state, and then nothing waits for it any longer.
const settleTimeout = 1_000;

/** Where a window stands on the desktop and in which state, also while no browser shows it. */
export class WindowPlace {
  readonly #smallest: Pick<WindowOptions, "minWidth" | "minHeight">;
  #bounds: Bounds;
  #stateBeforeFullScreen: WindowState = "normal";
  #window: { browser: BrowserCommands; windowId: number } | null = null;
  // The desktop is slow to act, so each change waits for the one before it.
  #changes = Promise.resolve();

  constructor({ left, top, width, height, ...smallest }: WindowOptions) {
    this.#bounds = { left, top, width, height, windowState: "normal" };
    this.#smallest = smallest;
  }

  get state(): WindowState {
    return this.#bounds.windowState ?? "normal";
  }

  /** Puts the new window of a page where the window stood before. */
  async attach(browser: BrowserCommands, targetId: string): Promise<void> {
    const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
    const { windowState, ...bounds } = this.#bounds;
    this.#window = { browser, windowId };
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
    if (windowState === "maximized") this.setState(windowState);
  }

  detach(): void {
    this.#window = null;
  }

  async read(): Promise<Bounds | null> {
    if (!this.#window) return null;
    const { browser, windowId } = this.#window;
    return (await browser.send("Browser.getWindowBounds", { windowId })).bounds;
  }

  setState(state: WindowState): void {
    this.#bounds = { ...this.#bounds, windowState: state };
    this.#change(async (set) => {
      const before = (await this.read())?.windowState;
      // The browser refuses to go from one special state directly to another.
      if (before !== "normal" && state !== "normal") await set({ windowState: "normal" });
      await set({ windowState: state });
    });
  }

  toggleFullScreen(): void {
    const { state } = this;
    if (state !== "fullscreen") this.#stateBeforeFullScreen = state;
    this.setState(state === "fullscreen" ? this.#stateBeforeFullScreen : "fullscreen");
  }

  /** Takes over what the user has done with the window. */
  follow(): void {
    this.#change(async (set) => {
      this.#bounds = (await this.read()) ?? this.#bounds;
      const { width = 0, height = 0, windowState } = this.#bounds;
      const { minWidth, minHeight } = this.#smallest;
      // The desktop knows no smallest size for our windows, so they grow back.
      if (windowState === "normal" && (width < minWidth || height < minHeight))
        await set({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    });
  }

  #change(run: (set: (bounds: Bounds) => Promise<void>) => Promise<void>): void {
    this.#changes = this.#changes
      .then(() => run((bounds) => this.#set(bounds)))
      // The window may close at any moment, and then nothing is left to do.
      .catch((error: unknown) => logger.debug("A window did not change:", error));
  }

  async #set(bounds: Bounds): Promise<void> {
    if (!this.#window) return;
    const { browser, windowId } = this.#window;
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
    const deadline = performance.now() + settleTimeout;
    while (bounds.windowState && performance.now() < deadline) {
      if ((await this.read())?.windowState === bounds.windowState) return;
      await wait(20);
    }
  }
}
