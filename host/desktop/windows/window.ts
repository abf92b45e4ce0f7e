import type { Protocol } from "devtools-protocol/types/protocol.d.ts";
import type { MenuCommand } from "#bridge/bridge-script/shortcuts.ts";
import { createLogger } from "#host/core/logging.ts";
import { Emitter } from "../emitter.ts";
import type {
  BrowserCommands,
  MenuRole,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from "../types.ts";
import { isEditingRole } from "./menu-roles.ts";
import { Page, type PageServices } from "./page.ts";
import { watchResponsiveness } from "./responsiveness.ts";
import type { Target } from "./target.ts";

type Bounds = Protocol.Browser.Bounds;

const logger = createLogger("desktop");

export interface WindowServices extends PageServices {
  quit(): void;
}

/** A window of the desktop that shows one page; it outlives the browser process that draws it. */
export class BrowserWindow implements ShellWindow {
  readonly id: number;
  readonly page: Page;
  readonly #options: WindowOptions;
  readonly #quit: () => void;
  readonly #events = new Emitter<WindowEvents>();
  readonly on: ShellWindow["on"] = (event, listener) => this.#events.on(event, listener);
  #place: { target: Target; windowId: number } | null = null;
  #bounds: Bounds;
  #stopWatching = () => {};
  #hasFocus = false;
  #isDestroyed = false;

  constructor(id: number, options: WindowOptions, services: WindowServices) {
    this.id = id;
    this.#options = options;
    this.#quit = services.quit;
    this.#bounds = { width: options.width, height: options.height, windowState: "normal" };
    this.page = new Page(id, services, {
      onFocus: (hasFocus) => this.#followFocus(hasFocus),
      runRole: (role) => this.#runRole(role),
      onResize: () => this.#followBounds(),
    });
    this.page.on("loaded", () => this.#watch());
    this.page.on("process-gone", () => this.#stopWatching());
  }

  isDestroyed = () => this.#isDestroyed;
  isFocused = () => this.#hasFocus;
  isVisible = () => !this.#isDestroyed && !this.isMinimized();
  isMinimized = () => this.#bounds.windowState === "minimized";
  isMaximized = () => this.#bounds.windowState === "maximized";

  minimize = () => this.#setState("minimized");
  maximize = () => this.#setState("maximized");
  restore = () => this.#setState("normal");
  show = () => this.focus();

  focus(): void {
    this.#command((target) => target.session.send("Page.bringToFront"));
  }

  close(): void {
    this.#command((target) => target.session.send("Page.close"));
  }

  destroy(): void {
    this.#command((target) => target.browser.send("Target.closeTarget", { targetId: target.id }));
    this.#end();
  }

  /** Where the window stands now; null while no browser shows it. */
  async bounds(): Promise<Bounds | null> {
    if (!this.#place) return null;
    const { target, windowId } = this.#place;
    return (await target.browser.send("Browser.getWindowBounds", { windowId })).bounds;
  }

  /** Shows the window's page in `target`, where the window stood before. */
  async attach(target: Target): Promise<void> {
    const { windowId } = await target.browser.send("Browser.getWindowForTarget", {
      targetId: target.id,
    });
    this.#place = { target, windowId };
    target.events.on("closed", () => this.#end());
    const { windowState, ...bounds } = this.#bounds;
    await target.browser.send("Browser.setWindowBounds", { windowId, bounds });
    if (windowState === "maximized") this.#setState(windowState);
    await this.page.attach(target);
  }

  /** The browser that showed the window has gone. */
  detach(details: { reason: string; exitCode: number }): void {
    this.#place = null;
    this.page.detach(details);
  }

  #end(): void {
    if (this.#isDestroyed) return;
    this.#events.emit("close");
    this.#isDestroyed = true;
    this.#hasFocus = false;
    this.#place = null;
    this.#stopWatching();
    this.page.end();
    this.#events.emit("closed");
  }

  #watch(): void {
    this.#stopWatching();
    if (!this.#place) return;
    this.#stopWatching = watchResponsiveness(this.#place.target.session, (isResponsive) =>
      this.#events.emit(isResponsive ? "responsive" : "unresponsive"),
    );
  }

  #followFocus(hasFocus: boolean): void {
    // A window that was moved tells nobody, but for that the user has touched it.
    this.#followBounds();
    const hadFocus = this.#hasFocus;
    this.#hasFocus = hasFocus;
    if (hasFocus && !hadFocus) this.#events.emit("focus");
  }

  #followBounds(): void {
    this.#command(async ({ browser }, windowId) => {
      this.#bounds = (await this.bounds()) ?? this.#bounds;
      const { width = 0, height = 0, windowState } = this.#bounds;
      const bounds = {
        width: Math.max(width, this.#options.minWidth),
        height: Math.max(height, this.#options.minHeight),
      };
      // The desktop knows no smallest size for our windows, so they grow back.
      if (windowState === "normal" && (bounds.width > width || bounds.height > height))
        await browser.send("Browser.setWindowBounds", { windowId, bounds });
    });
  }

  #setState(windowState: NonNullable<Bounds["windowState"]>): void {
    const before = this.#bounds.windowState;
    this.#bounds = { ...this.#bounds, windowState };
    this.#command(async ({ browser }, windowId) => {
      const set = (state: typeof windowState) =>
        browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: state } });
      // The browser refuses to go from one special state directly to another.
      if (before !== "normal" && windowState !== "normal") await set("normal");
      await set(windowState);
    });
  }

  #runRole(role: MenuRole): void {
    if (isEditingRole(role)) this.page.edit(role);
    else this.#commands[role]();
  }

  readonly #commands: Record<MenuCommand, () => void> = {
    reload: () => this.page.reload(),
    forceReload: () => this.page.reload({ ignoreCache: true }),
    toggleDevTools: () => this.page.openDevTools(),
    togglefullscreen: () =>
      this.#setState(this.#bounds.windowState === "fullscreen" ? "normal" : "fullscreen"),
    minimize: () => this.minimize(),
    close: () => this.close(),
    quit: () => this.#quit(),
  };

  /** The window may close at any moment, and then nothing is left to do. */
  #command(run: (target: Target, windowId: number) => Promise<unknown>): void {
    if (!this.#place) return;
    run(this.#place.target, this.#place.windowId).catch((error: unknown) =>
      logger.debug(`Window ${this.id}:`, error),
    );
  }
}
