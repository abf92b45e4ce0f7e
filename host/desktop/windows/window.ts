/*
 * Keeps a window's identity, place and events while browsers come and go beneath it. attach gives
 * it a target, through which commands then flow to the page or the browser; detach takes the
 * target away but leaves the window alive, so that a later attach can show it again. Closing ends
 * in #end, whether the browser reports it or destroy forces it. Place and page hold their own
 * state, and the window passes focus, resizing and menu roles between them.
 */
import type { MenuCommand } from "#bridge/bridge-script/shortcuts.ts";
import { createLogger } from "#host/base/logging.ts";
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
import { type Bounds, WindowPlace } from "./place.ts";
import { watchResponsiveness } from "./responsiveness.ts";
import type { Target } from "./target.ts";

const logger = createLogger("desktop");

export interface WindowServices extends PageServices {
  quit(): void;
}

/** A window of the desktop that shows one page; it outlives the browser process that renders it. */
export class BrowserWindow implements ShellWindow {
  readonly id: number;
  readonly page: Page;
  readonly #quit: () => void;
  readonly #events = new Emitter<WindowEvents>();
  readonly on: ShellWindow["on"] = (event, listener) => this.#events.on(event, listener);
  readonly #place: WindowPlace;
  #target: Target | null = null;
  /**
   * Does nothing until a watch has begun, so it can be called at any time.
   */
  #stopWatching = () => {};
  #hasFocus = false;
  #isDestroyed = false;

  constructor(id: number, options: WindowOptions, services: WindowServices) {
    this.id = id;
    this.#place = new WindowPlace(options);
    this.#quit = services.quit;
    this.page = new Page(id, services, {
      onFocus: (hasFocus) => this.#followFocus(hasFocus),
      runRole: (role) => this.#runRole(role),
      onResize: () => this.#place.follow(),
    });
    this.page.on("loaded", () => this.#watch());
    this.page.on("process-gone", () => this.#stopWatching());
  }

  isDestroyed = () => this.#isDestroyed;
  isFocused = () => this.#hasFocus;
  isVisible = () => !this.#isDestroyed && !this.isMinimized();
  /**
   * The place notes a requested state at once, so this is true right after minimize, before the
   * desktop has acted.
   */
  isMinimized = () => this.#place.state === "minimized";
  isMaximized = () => this.#place.state === "maximized";

  minimize = () => this.#place.setState("minimized");
  maximize = () => this.#place.setState("maximized");
  restore = () => this.#place.setState("normal");
  show = () => this.focus();

  focus(): void {
    this.#command((target) => target.session.send("Page.bringToFront"));
  }

  close(): void {
    this.#command((target) => target.session.send("Page.close"));
  }

  destroy(): void {
    // The command must go out before #end, which clears the target; the other way round, nothing
    // would be sent.
    this.#command((target) => target.browser.send("Target.closeTarget", { targetId: target.id }));
    this.#end();
  }

  /** Commands to the page; null while no browser shows it. */
  get commands(): BrowserCommands | null {
    return this.#target?.session ?? null;
  }

  /** Where the window stands now; null while no browser shows it. */
  bounds(): Promise<Bounds | null> {
    return this.#place.read();
  }

  /** Shows the window's page in `target`, where the window stood before. */
  async attach(target: Target): Promise<void> {
    this.#target = target;
    target.events.on("closed", () => this.#end());
    await Promise.all([this.#place.attach(target.browser, target.id), this.page.attach(target)]);
  }

  /** The browser that showed the window has gone. */
  detach(details: { reason: string; exitCode: number }): void {
    this.#target = null;
    this.#place.detach();
    this.page.detach(details);
  }

  #end(): void {
    // After destroy, the browser still reports the page as closed, and that second call stops
    // here.
    if (this.#isDestroyed) return;
    // Listeners of "close" still find a living window, those of "closed" a destroyed one.
    this.#events.emit("close");
    this.#isDestroyed = true;
    this.#hasFocus = false;
    this.#target = null;
    this.#place.detach();
    this.#stopWatching();
    this.page.end();
    this.#events.emit("closed");
  }

  #watch(): void {
    // Each load starts a new watch; without this, the former one would go on and report everything
    // twice.
    this.#stopWatching();
    if (!this.#target) return;
    this.#stopWatching = watchResponsiveness(this.#target.session, (isResponsive) =>
      this.#events.emit(isResponsive ? "responsive" : "unresponsive"),
    );
  }

  #followFocus(hasFocus: boolean): void {
    // A window that was moved tells nobody, but for that the user has touched it.
    this.#place.follow();
    const hadFocus = this.#hasFocus;
    this.#hasFocus = hasFocus;
    // A repeated report of focus emits nothing; only the step from false to true does.
    if (hasFocus && !hadFocus) this.#events.emit("focus");
  }

  #runRole(role: MenuRole): void {
    if (isEditingRole(role)) this.page.edit(role);
    else this.#commands[role]();
  }

  /**
   * Fields are set up before the constructor's body runs, so each entry looks up the page, the
   * place and #quit only when it is called.
   */
  readonly #commands: Record<MenuCommand, () => void> = {
    reload: () => this.page.reload(),
    forceReload: () => this.page.reload({ ignoreCache: true }),
    toggleDevTools: () => this.page.openDevTools(),
    togglefullscreen: () => this.#place.toggleFullScreen(),
    minimize: () => this.minimize(),
    close: () => this.close(),
    quit: () => this.#quit(),
  };

  /** The window may close at any moment, and then nothing is left to do. */
  #command(run: (target: Target) => Promise<unknown>): void {
    // Without a browser a command is dropped, not kept for the next one.
    if (!this.#target) return;
    run(this.#target).catch((error: unknown) => logger.debug(`Window ${this.id}:`, error));
  }
}
