/*
 * Opens the product's windows, follows their focus and closing, and keeps for each session the
 * entity that its window shows. New windows come through `create`, which records the window,
 * attaches its handlers and then starts the page load. The main window changes through one method
 * that also retargets both gates. Start-up has to end through `openInitial` or `skipInitial`
 * before `openOrFocus` opens anything, and the session of the last window to close is kept for
 * that call.
 */
import { randomUUID } from "node:crypto";
import {
  ErrorKind,
  errorMessage,
  isVelkrinStudioError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { type EntityRef, primaryWindowSessionId } from "#bridge/shared/window-sessions.ts";
import type { Shell, ShellWindow, WindowEndpoint } from "#host/desktop/types.ts";
import type { LifecycleLog } from "../lifecycle-log.ts";
import { createLogger } from "#host/base/logging.ts";
import { findPreviewedPage } from "../preview-origins.ts";
import { decideChildWindowOpen } from "./child-window-policy.ts";
import { installContextMenu } from "./context-menu.ts";
import type { WindowProductController } from "./window-infrastructure.ts";

const logger = createLogger("main");
const maximumWindows = 8;

/** Follows the main window and whether its page is ready; opens or closes a queue accordingly. */
export interface ReadinessGate {
  setTarget(window: ShellWindow | null): void;
  markReady(window: ShellWindow): void;
  markNotReady(window: ShellWindow): void;
}

export interface ProductWindowsOptions {
  shell: Pick<Shell, "createWindow">;
  registry: {
    register(endpoint: WindowEndpoint, windowSessionId: string): void;
    unregister(endpointId: number): void;
    setFocused(windowSessionId: string): void;
  };
  deepLinks: ReadinessGate;
  crashNotice: ReadinessGate;
  development: boolean;
  makerSiteOrigins: readonly string[];
  log: LifecycleLog;
  /** Runs each time a page has loaded, between the two gates. */
  onPageLoaded(): void;
  /** Runs each time a page has loaded, after both gates. */
  onWindowReady(window: ShellWindow): void;
  onPageGone(details: { reason: string; exitCode: number }): void;
}

interface SessionEntry {
  windowSessionId: string;
  visibleEntity?: EntityRef;
}

/** The windows that show the system's own page, each with its session. */
export class ProductWindows implements WindowProductController {
  readonly #options: ProductWindowsOptions;
  /**
   * Keyed by session, in the order of opening, on which the choice of the newest and the oldest
   * window rests.
   */
  readonly #windows = new Map<string, ShellWindow>();
  /**
   * Kept in step with `#windows`: `#track` fills both, `#forget` and `#rollBack` empty both.
   */
  readonly #entries = new Map<string, SessionEntry>();
  /**
   * The session of the last window to close, until it has been opened again.
   */
  #retained: SessionEntry | undefined;
  #main: ShellWindow | null = null;
  /**
   * Set while a window is being reopened, so that calls at the same time wait for the same one.
   */
  #reopening: Promise<void> | undefined;
  /** Windows that have been asked for and are not there yet. */
  #opening = 0;

  /** Set at the first before-quit and never cleared: from then on no window opens. */
  isAppQuitting = false;
  hasCreatedInitialWindow = false;
  /** Until the first window is open, or start-up has decided against one. */
  isStarting = true;
  /** Somebody has asked for a window meanwhile. */
  #isAwaited = false;

  constructor(options: ProductWindowsOptions) {
    this.#options = options;
  }

  /** The window that was focused, or else opened, last. */
  get mainWindow(): ShellWindow | null {
    // The main window may be destroyed before its `closed` event has put another in its place.
    return this.#main?.isDestroyed() ? null : this.#main;
  }

  get count(): number {
    return this.#windows.size;
  }

  async openInitial(): Promise<void> {
    if (this.isAppQuitting) {
      logger.info("Skipping initial window creation during shutdown");
      return;
    }
    // Waits for the window, not for its page: a failed load is logged and does not fail start-up.
    // If the window itself cannot be created, the flags below stay as they are.
    await this.create({ windowSessionId: primaryWindowSessionId });
    this.hasCreatedInitialWindow = true;
    this.isStarting = false;
  }

  /** For a start in the background: the first window opens when it is asked for. */
  async skipInitial(): Promise<void> {
    // Must come first, since `openOrFocus` opens nothing while start-up lasts.
    this.isStarting = false;
    if (this.#isAwaited) await this.openOrFocus();
  }

  /** Brings the application's window to the front, or opens the one that was closed last. */
  async openOrFocus(): Promise<void> {
    // A window ahead of the first one would find no data, and take its session.
    if (this.isStarting) this.#isAwaited = true;
    if (this.isAppQuitting || this.isStarting) return;
    const open = this.mainWindow ?? [...this.#windows.values()].find((one) => !one.isDestroyed());
    // When none is open, `??=` checks and sets the field without an await between, so simultaneous
    // calls get one window. The field is cleared after a failure as well, which lets the next call
    // try again.
    if (open) revealWindow(open);
    else await (this.#reopening ??= this.#reopen().finally(() => (this.#reopening = undefined)));
  }

  async #reopen(): Promise<void> {
    // Keeping the object itself lets the comparison below spare another session that was retained
    // while this one was opening.
    const session = this.#retained ?? { windowSessionId: primaryWindowSessionId };
    this.hasCreatedInitialWindow = true;
    await this.create(session);
    // Not before: without a window, its chat tabs wait for the next try.
    if (this.#retained === session) this.#retained = undefined;
  }

  /** Opens one window; `pageLoad` fails when its page cannot load. */
  async create(
    entry: SessionEntry = { windowSessionId: randomUUID() },
  ): Promise<{ window: ShellWindow; pageLoad: Promise<void> }> {
    this.#refuseWhileQuitting();
    const { shell, development } = this.#options;
    const window = await shell.createWindow({
      title: "Morvint Studio",
      width: development ? 1280 : 960,
      height: 700,
      minWidth: 800,
      minHeight: 500,
    });
    // Precedes the load, so that the page is registered and its handlers are in place before it
    // can ask for its session or report that it has loaded.
    this.#track(window, entry);
    this.#guard(window);
    const pageLoad = window.page.load();
    // Also keeps the failure from becoming an unhandled rejection when a caller ignores
    // `pageLoad`; a caller that awaits the promise still gets the error.
    pageLoad.catch((error: unknown) =>
      logger.error("Product window renderer failed to load:", error),
    );
    return { window, pageLoad };
  }

  async openEntityInNewWindow(entity: EntityRef): Promise<string> {
    // Windows under way count as well: with 5 open and 3 being created, the sum is 8 and the next
    // one is refused.
    if (this.#windows.size + this.#opening >= maximumWindows)
      throw new VelkrinStudioError(
        `Morvint Studio supports up to ${maximumWindows} open windows`,
        ErrorKind.Precondition,
      );
    const windowSessionId = randomUUID();
    // Raised before the first await, so that requests made at the same moment see each other.
    this.#opening++;
    try {
      // By the time the reservation is dropped, `create` has put the window into `#windows`, so
      // the sum never dips between the two.
      const { window, pageLoad } = await this.create({
        windowSessionId,
        visibleEntity: entity,
      }).finally(() => this.#opening--);
      // This caller waits for the page too, and takes the window back if it does not load, so a
      // returned session id belongs to a loaded page.
      await pageLoad.catch((error: unknown) => {
        this.#rollBack(windowSessionId, window);
        throw error;
      });
      return windowSessionId;
    } catch (error) {
      // Errors of our own, such as the refusal during shutdown, keep their kind; others become
      // External and carry the original as cause.
      if (isVelkrinStudioError(error)) throw error;
      throw new VelkrinStudioError(
        `Failed to open a new window: ${errorMessage(error)}`,
        ErrorKind.External,
        { cause: error },
      );
    }
  }

  initialEntityForSession(windowSessionId: string): EntityRef | undefined {
    return this.#entries.get(windowSessionId)?.visibleEntity;
  }

  setVisibleEntities(windowSessionId: string, entities: readonly EntityRef[]): void {
    const entry = this.#entries.get(windowSessionId);
    // A late report from a session that has closed must not bring its entry back.
    if (!entry) return;
    // A chat wins over an app wherever it stands in the list; with neither, the entry shows
    // nothing.
    entry.visibleEntity =
      entities.find(({ kind }) => kind === "chat") ?? entities.find(({ kind }) => kind === "app");
  }

  isUserAtChat(chatId: number): boolean {
    return [...this.#windows].some(([windowSessionId, window]) => {
      const shown = this.#entries.get(windowSessionId)?.visibleEntity;
      return window.isFocused() && shown?.kind === "chat" && shown.id === chatId;
    });
  }

  mayMigrateLegacyChatTabSession(windowSessionId: string): boolean {
    // True for the window that has been open longest. When it closes, the next oldest takes its
    // place.
    return this.#windows.keys().next().value === windowSessionId;
  }

  restorableWindowSessionIds(): string[] {
    return [...this.#windows.keys()];
  }

  #refuseWhileQuitting(): void {
    // Throws, where `openInitial` and `openOrFocus` return quietly, because callers of `create`
    // expect a window.
    if (this.isAppQuitting)
      throw new VelkrinStudioError("Morvint Studio is shutting down", ErrorKind.Precondition);
  }

  #track(window: ShellWindow, entry: SessionEntry): void {
    const { registry, log } = this.#options;
    const { windowSessionId } = entry;
    const fields = { windowId: window.id, windowSessionId };
    this.#setMain(window);
    this.#windows.set(windowSessionId, window);
    // A copy, so that later reports of visible entities do not alter the caller's object, which
    // may be the retained session.
    this.#entries.set(windowSessionId, { ...entry });
    log("window:created", fields);
    registry.register(window.page, windowSessionId);

    window.on("focus", () => {
      this.#setMain(window);
      registry.setFocused(windowSessionId);
    });
    window.on("closed", () => this.#forget(window, windowSessionId));
    // Only logged; the records are not touched until `closed`.
    window.on("close", () => log("window:close", fields));
    window.on("unresponsive", () => log("window:unresponsive", fields));
    window.on("responsive", () => log("window:responsive", fields));
    window.page.on("will-prevent-unload", () => log("renderer:will-prevent-unload", fields));
  }

  #guard(window: ShellWindow): void {
    const { deepLinks, crashNotice, development, makerSiteOrigins } = this.#options;
    const { page } = window;
    page.windowOpenPolicy((request) => {
      const allowed = decideChildWindowOpen(request, makerSiteOrigins);
      if (allowed) logger.debug("Allowing sandboxed preview child window:", request.url);
      else logger.warn("Blocked unexpected child window:", request.url);
      return allowed;
    });
    page.redirectFrames(findPreviewedPage);
    const markNotReady = () => {
      deepLinks.markNotReady(window);
      crashNotice.markNotReady(window);
    };
    page.on("navigation-started", ({ mainFrame, sameDocument }) => {
      // Subframes and moves within the same document leave the loaded page in place, so the gates
      // stay open for them.
      if (mainFrame && !sameDocument) markNotReady();
    });
    page.on("loaded", () => {
      deepLinks.markReady(window);
      this.#options.onPageLoaded();
      crashNotice.markReady(window);
      this.#options.onWindowReady(window);
    });
    page.on("process-gone", (details) => {
      markNotReady();
      // The gates close whatever the reason, but a clean exit or a shutdown is not reported as a
      // crash.
      if (details.reason === "clean-exit" || this.isAppQuitting) return;
      logger.error("Renderer process gone:", details.reason, `exitCode=${details.exitCode}`);
      this.#options.onPageGone(details);
    });
    installContextMenu(page, { development });
  }

  #forget(window: ShellWindow, windowSessionId: string): void {
    // After a rollback the session is already out of the map, so the `closed` event of the
    // destroyed window ends here and retains nothing.
    if (this.#windows.get(windowSessionId) !== window) return;
    // Asked before the deletions below, as the count has to include the window that is closing.
    const retained = shouldRetainClosedWindowSession({
      isAppQuitting: this.isAppQuitting,
      openWindowCountBeforeClose: this.#windows.size,
    });
    const entry = this.#entries.get(windowSessionId);
    this.#windows.delete(windowSessionId);
    this.#entries.delete(windowSessionId);
    if (retained && entry) this.#retained = entry;
    if (this.#main === window) {
      const rest = [...this.#windows.values()];
      // A focused window comes first, then the newest; null when none is left.
      this.#setMain(rest.find((one) => one.isFocused()) ?? rest.at(-1) ?? null);
    }
    this.#options.log("window:closed", {
      windowId: window.id,
      windowSessionId,
      retainedForActivation: retained,
    });
  }

  #rollBack(windowSessionId: string, window: ShellWindow): void {
    // The maps are emptied before the window is destroyed, because its `closed` event would
    // otherwise treat this as an ordinary closing.
    this.#windows.delete(windowSessionId);
    this.#entries.delete(windowSessionId);
    if (this.#main === window) this.#setMain([...this.#windows.values()].at(-1) ?? null);
    if (!window.isDestroyed()) window.destroy();
    this.#options.registry.unregister(window.page.id);
  }

  #setMain(window: ShellWindow | null): void {
    // The only place that sets `#main`, so that both gates wait for the same window that
    // `mainWindow` names.
    this.#main = window;
    this.#options.deepLinks.setTarget(window);
    this.#options.crashNotice.setTarget(window);
  }
}

/** The session of the only window is kept, so that it opens again with its chat tabs. */
function shouldRetainClosedWindowSession(options: {
  isAppQuitting: boolean;
  openWindowCountBeforeClose: number;
}): boolean {
  // Closing one of two windows finds a count of 2 and drops its session; closing the remaining one
  // finds 1 and keeps it.
  return !options.isAppQuitting && options.openWindowCountBeforeClose === 1;
}

export function revealWindow(window: ShellWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
