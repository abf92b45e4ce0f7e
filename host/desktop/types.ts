/**
 * What the rest of the host knows of the desktop: windows, their pages, dialogs, the tray and the
 * secret store. `startShell` gives the real one, which drives an installed browser.
 */

import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import type { PageActions, SurfaceMessage } from "#bridge/shared/embedded-view.ts";

/** Calls `listener` for every `event`; the returned function ends the subscription. */
export interface EventSource<Events extends Record<string, unknown[]>> {
  on<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): () => void;
}

export type ShellEvents = {
  "window-all-closed": [];
  "before-quit": [event: { preventDefault(): void; readonly defaultPrevented: boolean }];
  "will-quit": [];
  quit: [exitCode: number];
  "child-process-gone": [details: { type: string; reason: string; exitCode: number }];
};

export interface Shell extends EventSource<ShellEvents> {
  readonly ipc: Ipc;
  readonly dialogs: Dialogs;
  readonly session: Session;
  readonly secrets: SecretStore;
  /** Resolves when the browser runs, and fails when it could not start. */
  started(): Promise<void>;
  quit(): void;
  relaunch(args: string[]): void;
  /** Open windows, in the order in which they were opened. */
  windows(): ShellWindow[];
  /** Opens an empty window for the next `createWindow`, so that the process of its page can start. */
  prepareWindow(): Promise<void>;
  createWindow(options: WindowOptions): Promise<ShellWindow>;
  createView(options: ViewOptions): Promise<EmbeddedView>;
  /** Serves a custom URL scheme to the pages; pages ask for it as a path of their own origin. */
  protocol(scheme: string, handler: (request: Request) => Promise<Response>): void;
  /** The application menu. Windows render no menu bar: it consists of the shortcuts of its roles. */
  setMenu(items: MenuItem[]): void;
  /** Null where the desktop has no place for tray icons. */
  createTray(options: { icon: Buffer; tooltip: string; onClick(): void }): Promise<Tray | null>;
  /** Launch at login; does nothing where the platform has no such list. */
  setLoginItem(options: { openAtLogin: boolean; args: string[] }): void;
  openExternal(url: string): Promise<void>;
  /** Opens a file with its default application; returns the error text, empty on success. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): Promise<void>;
  processes(): Promise<ShellProcess[]>;
  /** The name and version of the browser that renders the windows. */
  browserVersion(): Promise<string>;
  /** Minidumps of crashed browser processes are in this folder. */
  readonly crashDumps: string;
}

export interface ShellProcess {
  pid: number;
  type: string;
  name?: string;
  workingSetKB?: number;
  /** Milliseconds since 1970. */
  createdAt?: number;
}

export interface WindowOptions {
  /** Where on the desktop; else the desktop decides. */
  left?: number;
  top?: number;
  /** What the window is. People read the title of its page. */
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
}

export type WindowEvents = {
  focus: [];
  close: [];
  closed: [];
  unresponsive: [];
  responsive: [];
};

export interface ShellWindow extends EventSource<WindowEvents> {
  readonly id: number;
  readonly page: PageEndpoint;
  isDestroyed(): boolean;
  isFocused(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  minimize(): void;
  maximize(): void;
  restore(): void;
  show(): void;
  focus(): void;
  /** Asks the page, which may object. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
}

/** The host's handle on one window page. */
export interface WindowEndpoint {
  readonly id: number;
  isDestroyed(): boolean;
  /** A crashed page receives nothing until it has loaded again. */
  isCrashed(): boolean;
  send(channel: string, ...args: unknown[]): void;
  on(event: WindowEndpointEvent, listener: () => void): () => void;
}

export type WindowEndpointEvent = "destroyed" | "process-gone" | "document-ended";

export type PageEvents = {
  destroyed: [];
  /** By a reload, a crash or the window's end. The next document knows nothing of its subscriptions. */
  "document-ended": [];
  /** The product page has loaded and receives what the host sends. */
  loaded: [];
  /** The product page has fetched its files and has had nothing to do for half a second. */
  idle: [];
  "load-failed": [details: { url: string; code: string; description: string }];
  "will-prevent-unload": [];
  "navigation-started": [navigation: { url: string; mainFrame: boolean; sameDocument: boolean }];
  /** The page has crashed; it may load again. */
  "process-gone": [details: { reason: string; exitCode: number }];
  "context-menu": [menu: ContextMenuRequest];
};

/** Returns the address from which a document is loaded instead, or null. */
export type FrameRedirect = (document: { url: string; referrer: string }) => string | null;

export interface PageEndpoint extends Omit<WindowEndpoint, "on">, EventSource<PageEvents> {
  /** Loads the product page. */
  load(): Promise<void>;
  reload(options?: { ignoreCache: boolean }): void;
  openDevTools(): void;
  windowOpenPolicy(allowed: (request: WindowOpenRequest) => boolean): void;
  /** Holds for the frames of previewed apps, also where these have led to another site. */
  redirectFrames(find: FrameRedirect): void;
  popupMenu(items: MenuItem[]): void;
  /** Puts a picture of the page on the clipboard; false when the browser renders none. */
  copyPicture(): Promise<boolean>;
  /** Ends the endless loops of previewed apps, also in a frame that was removed a moment ago. */
  interruptStuckFrames(): Promise<void>;
}

export interface ViewOptions {
  /** Names a store of cookies and site data on disk; with null they stay in memory. */
  partition: string | null;
  /** The view's dialogs appear over the window of this page. */
  owner: WindowEndpoint;
  /** Decides on each document, and on all else that a page requests from this machine. */
  mayRequest?: MayRequest;
}

export interface PageRequest {
  url: string;
  /** For a page or a frame. */
  isDocument: boolean;
  /** For what a view shows, not for a frame in it. */
  isPage: boolean;
}

export type MayRequest = (request: PageRequest) => Promise<boolean>;

/** For a form on its way. Of a large one `postData` is left out. */
export type MayPost = (form: { url: string; postData?: string }) => Promise<boolean>;

/** An alert, confirm, prompt or "Leave this page?" of a view's page, which waits for its answer. */
export interface PageDialog {
  type: string;
  message: string;
}

export type ViewEvents = {
  dialog: [PageDialog];
  /** The user's own hand, not the agent's. */
  "pressed-by-user": [];
  /** The page opens another one, which comes up in a window of its own. */
  "page-opened": [page: EmbeddedView];
  /** Nothing would tell the user of a file that a page has put on the disk. */
  "download-refused": [name: string];
  /** The user chooses the file for an upload. */
  "file-wanted": [];
  /** The address, the title or `isLoading`. */
  changed: [];
  "load-failed": [details: { url: string; description: string }];
  destroyed: [];
};

/** A web page in a browser apart from that of our windows; `mountViewSurface` shows it in one. */
export interface EmbeddedView extends EventSource<ViewEvents> {
  /** Not to be guessed: a window that knows it can see and operate the view. */
  readonly id: string;
  /** Empty until the first page has come. */
  url(): string;
  title(): string;
  isLoading(): boolean;
  isDestroyed(): boolean;
  /** Waits for the page to load. */
  load(url: string): Promise<void>;
  /** Waits for a load that is under way, or that the page is about to start. */
  settle(): Promise<void>;
  /** `back`, `forward` and `reload` start the navigation, if there is one, without awaiting it. */
  back(): Promise<void>;
  forward(): Promise<void>;
  reload(): Promise<void>;
  stopLoading(): Promise<void>;
  /** Runs code in the page and returns its value; fails with the message of what it throws. */
  evaluate(code: string): Promise<unknown>;
  act<Name extends keyof PageActions>(
    name: Name,
    ...args: Parameters<PageActions[Name]>
  ): Promise<Awaited<ReturnType<PageActions[Name]>>>;
  /** As from a surface: the page cannot tell it from what the user's own hand does. */
  input(message: SurfaceMessage): Promise<unknown>;
  /** For a while the page does what it would if somebody looked at it, such as to load more as it is scrolled. */
  stayAwake(): Promise<void>;
  openDialog(): PageDialog | null;
  answerDialog(accept: boolean, text?: string): Promise<void>;
  /**
   * Has each form wait that the page or a window opened by it sends from now on, also by a script, until `mayPost`
   * has decided. The page stays as it is if it may not. Null lets all go.
   */
  judgeForms(mayPost: MayPost | null): Promise<void>;
  setSize(width: number, height: number): void;
  /** A hidden view sends no pictures, and its page is throttled like one in a background tab. */
  setVisible(isVisible: boolean): void;
  close(): void;
}

export interface WindowOpenRequest {
  url: string;
  frameName: string;
  features: string;
  referrer: string;
}

export interface ContextMenuRequest {
  editable: boolean;
  selection: string;
  misspelled?: string;
  suggestions: string[];
  /** Puts `word` in the place of the misspelled one. */
  replaceMisspelling(word: string): void;
}

/**
 * The first argument of every host request handler. Requests come from the product page in the main
 * frame of a window; nothing else is given a connection.
 */
export interface IpcRequestEvent {
  sender: WindowEndpoint;
}

/** Carries requests and one-way messages of pages; values travel as structured data. */
export interface Ipc {
  /** One handler a channel; a second one throws. What it throws fails the request. */
  handle(channel: string, handler: (event: IpcRequestEvent, ...args: unknown[]) => unknown): void;
  on(channel: string, listener: (event: IpcRequestEvent, ...args: unknown[]) => void): void;
}

export interface MenuItem {
  label?: string;
  /** A command that the page's own editing or window offers; needs no `click`. */
  role?: MenuRole;
  type?: "separator";
  enabled?: boolean;
  click?(): void;
  submenu?: MenuItem[];
}

export type MenuRole =
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "delete"
  | "selectAll"
  | "reload"
  | "forceReload"
  | "toggleDevTools"
  | "togglefullscreen"
  | "minimize"
  | "close"
  | "quit";

export interface Dialogs {
  /** Returns the index of the chosen button; closing the box chooses the last one. */
  message(
    window: ShellWindow | null,
    options: {
      title?: string;
      message: string;
      detail?: string;
      buttons: string[];
      defaultId?: number;
      /** Closes the box. */
      signal?: AbortSignal;
    },
  ): Promise<number>;
  /** Works before any window exists. */
  error(title: string, text: string): Promise<void>;
  /** Returns the chosen paths, or null when the user closed the dialog. */
  open(
    window: ShellWindow | null,
    options: {
      title: string;
      message?: string;
      folders: boolean;
      create?: boolean;
      /** The folder that the dialog shows first; the user's home when it is absent or gone. */
      startIn?: string;
    },
  ): Promise<string[] | null>;
}

export interface Session {
  /**
   * Clears what the previewed app at this address has stored. The copies of what the user had entered there may stay,
   * so that he can bring it back.
   */
  clearOrigin(url: string, options?: { keepsCopies: boolean }): Promise<void>;
  /** As `fetch`, but by the browser, which knows the proxy that the user's system names. */
  fetch(url: string, options: { signal: AbortSignal }): Promise<Response>;
}

/** The platform's secret store, or a key file that only this user can read. */
export interface SecretStore {
  /** Why this run could not read what is stored, in words for the user. */
  problem(): string | null;
  available(): boolean;
  encrypt(text: string): Buffer;
  decrypt(bytes: Buffer): string;
}

/** Sends commands of the DevTools protocol; fails when the browser has gone. */
export interface BrowserCommands {
  send<M extends keyof ProtocolMapping.Commands>(
    method: M,
    ...params: ProtocolMapping.Commands[M]["paramsType"]
  ): Promise<ProtocolMapping.Commands[M]["returnType"]>;
}

/**
 * Opens a small window that shows `html`, a page of the desktop layer itself. Its script calls
 * `answer(text)`, which closes the window. Returns null when the user closed it. Fails when no
 * browser runs.
 */
export type OpenBox = (options: {
  title: string;
  width: number;
  height: number;
  html: string;
  /** The box appears over this window. */
  over: ShellWindow | null;
  /** Closes the box, as the user would. */
  signal?: AbortSignal | undefined;
}) => Promise<string | null>;

export interface Tray {
  setMenu(items: MenuItem[]): void;
  destroy(): void;
}
