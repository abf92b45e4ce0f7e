/*
 * Joins the browser, the page server, the windows and the embedded views into the one object
 * through which the application uses the desktop. Each window is attached to a target of the
 * browser; when the browser dies the windows are detached but stay listed, and when it is replaced
 * each gets a new target and loads its page again. Quitting can be prevented by a listener of
 * `before-quit`; past that point it runs once, from the windows over the browser, views and server
 * to the exit of the process.
 */
import { join } from "node:path";
import type { ChannelLists } from "#bridge/bridge-script/channel-lists.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { BrowserKeeper } from "./browser/browser-keeper.ts";
import { createDialogs } from "./dialogs.ts";
import { Emitter } from "./emitter.ts";
import { IpcHub } from "./ipc-hub.ts";
import { setLoginItem } from "./login-item.ts";
import { openExternal, openPath, showInFolder } from "./open-externally.ts";
import { listProcesses } from "./processes.ts";
import { relaunchAfterExit } from "./relaunch.ts";
import { openSecretStore } from "./secrets.ts";
import { BridgeSockets } from "./server/bridge-sockets.ts";
import type { PageServer } from "./server/page-server.ts";
import { bridgePath } from "./server/paths.ts";
import { SessionData } from "./session-data.ts";
import type { ShellOptions } from "./shell.ts";
import { createSpellChecker } from "./spelling.ts";
import type {
  Dialogs,
  EmbeddedView,
  MenuItem,
  MenuRole,
  SecretStore,
  Shell,
  ShellEvents,
  ShellProcess,
  ShellWindow,
  Tray,
  ViewOptions,
  WindowOptions,
} from "./types.ts";
import type { EmbeddedViews } from "./views/views.ts";
import { createBoxes } from "./windows/box.ts";
import type { Bounds } from "./windows/place.ts";
import type { Target } from "./windows/target.ts";
import { BrowserWindow, type WindowServices } from "./windows/window.ts";

const logger = createLogger("desktop");

/** The shell of one browser; `startShell` creates it. */
export class DesktopShell implements Shell {
  readonly ipc = new IpcHub();
  readonly secrets: SecretStore;
  readonly dialogs: Dialogs;
  readonly session: SessionData;
  readonly crashDumps: string;
  readonly setLoginItem = setLoginItem;
  readonly openExternal = openExternal;
  readonly openPath = openPath;
  readonly showInFolder = showInFolder;
  readonly #server: PageServer;
  readonly #browser: BrowserKeeper;
  readonly #services: WindowServices;
  readonly #onWindowLoaded: () => void;
  readonly #exit: (code: number) => void;
  readonly #events = new Emitter<ShellEvents>();
  readonly on: Shell["on"] = (event, listener) => this.#events.on(event, listener);
  readonly #menuRoles = new Set<MenuRole>();
  readonly #windows = new Set<BrowserWindow>();
  readonly #loadViews: () => Promise<EmbeddedViews>;
  /**
   * Holds the promise rather than its result, so views requested at the same time share one load.
   * While it is null there is nothing to stop at the end.
   */
  #views: Promise<EmbeddedViews> | null = null;
  /**
   * A target opened ahead of need, which the next window takes over instead of waiting for a new
   * one.
   */
  #prepared: Target | null = null;
  #lastId = 0;
  #relaunchArgs: string[] | null = null;
  #isQuitting = false;

  constructor(
    options: ShellOptions & { viewProgram: string; onWindowLoaded(): void },
    channels: ChannelLists,
    server: PageServer,
    browser: BrowserKeeper,
  ) {
    this.secrets = openSecretStore(options.userData);
    this.crashDumps = options.crashDumps;
    this.session = new SessionData({
      browser,
      // A set keeps the order of insertion, so this is the window that has been listed longest, or
      // null when there is none.
      page: () => this.#windows.values().next().value?.commands ?? null,
    });
    this.dialogs = createDialogs({ openWindow: createBoxes(browser, server) });
    this.#server = server;
    this.#browser = browser;
    this.#onWindowLoaded = options.onWindowLoaded;
    this.#exit = options.exit ?? ((code) => process.exit(code));
    const sockets = new BridgeSockets();
    server.serveSocket(bridgePath, (request, socket, head) =>
      sockets.connect(request, socket, head),
    );
    this.#services = {
      ipc: this.ipc,
      sockets,
      scripts: options.bridge.scripts,
      settings: { ...channels, socketPath: bridgePath },
      menuRoles: this.#menuRoles,
      suggestSpelling: createSpellChecker(),
      quit: () => this.quit(),
    };
    this.#loadViews = async () => {
      const { EmbeddedViews } = await import("./views/views.ts");
      return new EmbeddedViews({
        program: options.viewProgram,
        folder: join(options.userData, "partitions"),
        scripts: options.readViewScripts(),
        dialogs: this.dialogs,
        server,
        openWindow: (path) => browser.openWindow(path),
      });
    };
    browser.on("died", (details) => {
      // The waiting target belonged to the dead browser; a window created later must not be
      // attached to it.
      this.#prepared = null;
      this.#events.emit("child-process-gone", { type: "browser", ...details });
      for (const window of this.#windows) window.detach(details);
    });
    browser.on("replaced", () => {
      // The windows are reopened independently: one that fails is logged and doesn't keep the
      // others from coming back.
      for (const window of this.#windows)
        this.#reopen(window).catch((error: unknown) =>
          logger.error(`Window ${window.id} could not be opened again:`, error),
        );
    });
    browser.on("quit", () => this.quit());
    browser.on("lost", (error) => void this.#giveUp(options.name, error));
  }

  started(): Promise<void> {
    return this.#browser.started();
  }

  async prepareWindow(): Promise<void> {
    this.#prepared = await this.#browser.openWindow("/");
    this.#prepared.events.on("closed", () => (this.#prepared = null));
  }

  windows(): ShellWindow[] {
    return [...this.#windows];
  }

  async createWindow(options: WindowOptions): Promise<ShellWindow> {
    const id = ++this.#lastId;
    // The window listed last sets the position. If its bounds cannot be read, the new one opens
    // without an offset.
    const previous = await [...this.#windows]
      .at(-1)
      ?.bounds()
      .catch(() => null);
    const window = new BrowserWindow(id, { ...options, ...offsetFrom(previous) }, this.#services);
    // Taken and cleared without an `await` in between, so two windows created at once cannot get
    // the same target.
    const prepared = this.#prepared;
    this.#prepared = null;
    // Registered before `attach`, so that a page loaded in the course of it is noticed too.
    window.page.on("loaded", this.#onWindowLoaded);
    await window.attach(prepared ?? (await this.#browser.openWindow("/")));
    this.#windows.add(window);
    window.on("closed", () => {
      this.#windows.delete(window);
      // Quitting destroys the windows itself, and their closing should not be reported as the
      // user's.
      if (this.#windows.size === 0 && !this.#isQuitting) this.#events.emit("window-all-closed");
    });
    return window;
  }

  async createView({ partition, owner, mayRequest }: ViewOptions): Promise<EmbeddedView> {
    if (this.#isQuitting) throw new Error("Morvint Studio is closing.");
    const views = await (this.#views ??= this.#loadViews());
    // The owner is compared by identity with the page object of each listed window; without a
    // match the view is created with null for its window.
    const window = this.windows().find(({ page }) => page === owner) ?? null;
    return await views.create(partition, window, mayRequest);
  }

  async createTray(options: Parameters<Shell["createTray"]>[0]): Promise<Tray | null> {
    // What renders its icon takes a tenth of a second to load, and the first window comes before it.
    const { createTray } = await import("./tray.ts");
    return await createTray(options);
  }

  protocol(scheme: string, handler: (request: Request) => Promise<Response>): void {
    this.#server.serveScheme(scheme, handler);
  }

  processes(): Promise<ShellProcess[]> {
    return listProcesses(this.#browser);
  }

  async browserVersion(): Promise<string> {
    return (await this.#browser.send("Browser.getVersion")).product;
  }

  setMenu(items: MenuItem[]): void {
    // `#services` holds this same set, so it is refilled in place: a new set would leave the
    // windows with the old roles.
    this.#menuRoles.clear();
    for (const role of rolesOf(items)) this.#menuRoles.add(role);
  }

  quit(): void {
    const event = {
      defaultPrevented: false,
      preventDefault() {
        // Writes to `event` rather than `this`, so it also works when a listener calls the
        // function detached from its object. The flag is read right after `emit`, so a later call
        // has no effect.
        event.defaultPrevented = true;
      },
    };
    this.#events.emit("before-quit", event);
    if (!event.defaultPrevented) void this.#end(0);
  }

  /**
   * Only remembers the arguments; the new start is arranged when the shell ends, which this does
   * not bring about.
   */
  relaunch(args: string[]): void {
    this.#relaunchArgs = args;
  }

  async #reopen(window: BrowserWindow): Promise<void> {
    await window.attach(await this.#browser.openWindow("/"));
    await window.page.load();
  }

  /**
   * Does not emit `before-quit`, so no listener can prevent this end. It waits until the dialog is
   * done, then exits with code 1.
   */
  async #giveUp(productName: string, error: unknown): Promise<void> {
    await this.dialogs.error(`${productName} has to close`, errorMessage(error));
    await this.#end(1);
  }

  async #end(exitCode: number): Promise<void> {
    if (this.#isQuitting) return;
    // Set before anything is awaited: a second call returns at once, and `createView` refuses new
    // views from here on.
    this.#isQuitting = true;
    for (const window of this.#windows) window.destroy();
    this.#events.emit("will-quit");
    // The browser and the views stop side by side, and the server closes only after both.
    await Promise.all([this.#browser.stop(), this.#views?.then((views) => views.stop())]);
    this.#server.close();
    this.#events.emit("quit", exitCode);
    // Has to come before the exit, which by default ends this process on the spot.
    if (this.#relaunchArgs) relaunchAfterExit(this.#relaunchArgs);
    this.#exit(exitCode);
  }
}

const windowOffset = 32;

/** The browser would open each window exactly on the one before it. */
function offsetFrom(previous: Bounds | null | undefined): Pick<WindowOptions, "left" | "top"> {
  // A window at 100, 50 puts the next one at 132, 82, in place of any position in the caller's
  // options. Without a previous window, or with one that is not in the normal state, those options
  // stand.
  if (previous?.windowState !== "normal") return {};
  return { left: (previous.left ?? 0) + windowOffset, top: (previous.top ?? 0) + windowOffset };
}

/**
 * Flattens the menu to any depth, an item's own role before those of its submenu; items without
 * either add nothing.
 */
function rolesOf(items: MenuItem[]): MenuRole[] {
  return items.flatMap(({ role, submenu = [] }) => [...(role ? [role] : []), ...rolesOf(submenu)]);
}
