import { findCountryLocale } from "#host/base/country-locale.ts";
import { readLocaleFacts } from "#bridge/shared/office/locale-facts.ts";
import type { BridgeScripts, BridgeSettings, PageNotice } from "#bridge/bridge-script/settings.ts";
import { encodeValue } from "#bridge/shared/transport/codec.ts";
import { writePacket } from "#bridge/shared/transport/packet.ts";
import { createLogger } from "#host/base/logging.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import { Emitter } from "../emitter.ts";
import type { IpcHub } from "../ipc-hub.ts";
import { pageOrigin } from "../server/access.ts";
import type { BridgeSockets } from "../server/bridge-sockets.ts";
import type {
  FrameRedirect,
  MenuItem,
  MenuRole,
  PageEndpoint,
  PageEvents,
  WindowOpenRequest,
} from "../types.ts";
import { type BridgeContext, type NoticeListener, runBridgeScript } from "./bridge-world.ts";
import { ChildWindows } from "./child-windows.ts";
import { endDialogLoops, endProgramLinkLoops } from "./dialog-loops.ts";
import { PageDocument } from "./document.ts";
import { droppedPaths } from "./dropped-files.ts";
import { followFrames } from "./frames.ts";
import type { EditingRole } from "./menu-roles.ts";
import { guardNavigation } from "./navigation.ts";
import { copyPicture } from "./page-picture.ts";
import { showSiteInTitle } from "./site-in-title.ts";
import { interruptIfStuck } from "./stuck-page.ts";
import { PageMenus, type PageMenusOptions } from "./page-menus.ts";
import type { Target } from "./target.ts";

const logger = createLogger("desktop");

/** The browser soon gives up a removed frame that does not answer, and no command reaches it then. */
const framePatienceMs = 200;
/** A window that an app has opened may only be busy, and its scripts end with those of the frame. */
const windowPatienceMs = 2_000;

const productUrl = `${pageOrigin}/`;

export interface PageServices {
  ipc: IpcHub;
  sockets: BridgeSockets;
  scripts: BridgeScripts;
  settings: BridgeSettings;
  /** The commands of the application menu; only their keys work. */
  menuRoles: ReadonlySet<MenuRole>;
  suggestSpelling: PageMenusOptions["suggestSpelling"];
}

/** What the window wants to know of its page. */
export interface PageFollower {
  onFocus(hasFocus: boolean): void;
  onResize(): void;
  /** The user chose a command, in a context menu or by its keys. */
  runRole(role: MenuRole): void;
}

/** The page of one window. It outlives its documents, and also the browser that shows it. */
export class Page implements PageEndpoint {
  readonly id: number;
  readonly #services: PageServices;
  readonly #follower: PageFollower;
  readonly #events = new Emitter<PageEvents>();
  readonly on: PageEndpoint["on"] = (event, listener) => this.#events.on(event, listener);
  #target: Target | null = null;
  #begin: (() => void) | null = null;
  #document = new PageDocument("", () => {});
  readonly #menus: PageMenus;
  readonly #children = new ChildWindows();
  /** The frames that show previewed apps, and the windows that these have opened. */
  readonly #appPages = new Map<string, ProtocolSession>();
  readonly #appWindows = new Set<string>();
  #isDestroyed = false;
  #isCrashed = false;
  #mayOpenWindow: (request: WindowOpenRequest) => boolean = () => false;
  #redirectFrame: FrameRedirect = () => null;

  constructor(id: number, services: PageServices, follower: PageFollower) {
    this.id = id;
    this.#services = services;
    this.#follower = follower;
    this.#menus = new PageMenus({
      onRequest: (request) => this.#events.emit("context-menu", request),
      runRole: (role) => follower.runRole(role),
      suggestSpelling: services.suggestSpelling,
    });
  }

  isDestroyed = () => this.#isDestroyed;
  isCrashed = () => this.#isCrashed;

  send(channel: string, ...args: unknown[]): void {
    this.#document.send(writePacket({ kind: "event", id: 0, channel }, encodeValue(args)));
  }

  async load(): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const fail = (text: string) => reject(new Error(text));
    const subscriptions = [
      this.on("loaded", resolve),
      this.on("load-failed", ({ url, code }) => fail(`${url}: ${code}`)),
      this.on("process-gone", ({ reason }) => fail(`The page's process has ended: ${reason}`)),
      this.on("destroyed", () => fail("The window was closed")),
    ];
    try {
      // The window was opened for this page, and waits for it the first time.
      if (this.#begin) this.#begin();
      else this.#command(({ session }) => session.send("Page.navigate", { url: productUrl }));
      this.#begin = null;
      await promise;
    } finally {
      for (const end of subscriptions) end();
    }
  }

  reload({ ignoreCache } = { ignoreCache: false }): void {
    this.#command(({ session }) => session.send("Page.reload", { ignoreCache }));
  }

  openDevTools(): void {
    this.#command(({ browser, id }) => browser.send("Target.openDevTools", { targetId: id }));
  }

  windowOpenPolicy(allowed: (request: WindowOpenRequest) => boolean): void {
    this.#mayOpenWindow = allowed;
  }

  redirectFrames(find: FrameRedirect): void {
    this.#redirectFrame = find;
  }

  popupMenu(items: MenuItem[]): void {
    this.#command(() => this.#menus.show(items));
  }

  async copyPicture(): Promise<boolean> {
    return this.#target !== null && copyPicture(this.#target.session);
  }

  async interruptStuckFrames(): Promise<void> {
    // A message box outlives the frame that asks, and the browser crashes when it is answered then.
    this.#command(({ session }) =>
      session.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {}),
    );
    const patienceMs = this.#appWindows.size > 0 ? windowPatienceMs : framePatienceMs;
    const pages = [...this.#appPages.values()];
    await Promise.all(pages.map((page) => interruptIfStuck(page, patienceMs)));
  }

  /** Carries out an editing command on what has the focus. */
  edit(command: EditingRole): void {
    this.#command(({ session }) =>
      session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }),
    );
  }

  /** Prepares a page that still waits to run. */
  async attach(target: Target): Promise<void> {
    const { browser, session, passwords } = target;
    const { scripts, settings } = this.#services;
    const script = `const bridgeSettings = ${JSON.stringify(settings)};\n${scripts.isolated}`;
    const country = findCountryLocale();
    const localeFacts = country && JSON.stringify(readLocaleFacts(country));
    const mainScript = `{ const localeFacts = ${localeFacts};\n${scripts.main}\n}`;
    this.#target = target;
    this.#begin = target.begin;
    this.#follow(target);
    const frames = new Map<string, ProtocolSession>();
    endDialogLoops(target, frames, () =>
      [...this.#appPages].flatMap(([id, page]) => (this.#appWindows.has(id) ? [] : page)),
    );
    const prepare = (one: ProtocolSession, receive: NoticeListener) => {
      this.#children.follow(one);
      return Promise.all([
        one.send("Page.enable"),
        runBridgeScript(one, script, receive),
        one.send("Page.addScriptToEvaluateOnNewDocument", { source: mainScript }),
      ]);
    };
    await Promise.all([
      prepare(session, (notice, context) => this.#receive(notice, context)),
      followFrames(
        browser,
        session,
        (frame) => {
          endProgramLinkLoops(frame);
          return Promise.all([
            prepare(frame, (notice, context) => this.#receiveOfFrame(notice, context)),
            guardNavigation(frame, (document) => this.#redirectFrame(document) ?? true),
            passwords.follow(frame, frames),
          ]);
        },
        frames,
      ),
      guardNavigation(session, ({ url, frameId }) => {
        const mainFrame = frameId === target.id;
        const isAllowed = !mainFrame || this.#mayOpen(url);
        if (isAllowed) this.#announceNavigation({ url, mainFrame, sameDocument: false });
        return isAllowed;
      }),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      writeNumbersAs(session, country),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  /** The browser has gone; the page stays, for the next browser to show. */
  detach(details: { reason: string; exitCode: number }): void {
    this.#target = null;
    this.#crash(details);
  }

  /** The window was closed. */
  end(): void {
    this.#target = null;
    this.#isDestroyed = true;
    this.#startDocument("");
    this.#events.emit("destroyed");
  }

  #follow({ id, browser, session, events, passwords }: Target): void {
    const add = ({ sessionId }: { sessionId: string }) =>
      this.#appPages.set(sessionId, browser.session(sessionId));
    const remove = ({ sessionId }: { sessionId: string }) => {
      this.#appPages.delete(sessionId);
      this.#appWindows.delete(sessionId);
    };
    this.#appPages.clear();
    this.#appWindows.clear();
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      // A worker may be busy for as long as it likes.
      if (targetInfo.type === "iframe") add({ sessionId });
    });
    session.on("Target.detachedFromTarget", remove);
    events.on("closed", browser.on("Target.detachedFromTarget", remove));
    events.on("crashed", (details) => this.#crash(details));
    events.on("child-opened", ({ sessionId, openerFrameId, answer }) =>
      this.#command(async () => {
        add({ sessionId });
        this.#appWindows.add(sessionId);
        const request = await this.#children.takeRequest(openerFrameId).catch(() => null);
        // The window may have gone again.
        showSiteInTitle(browser.session(sessionId)).catch(() => {});
        answer(request !== null && this.#mayOpenWindow(request));
      }),
    );
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
      if (parentFrameId === id) passwords.allowPage(frameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== id) return;
      this.#startDocument(frame.url);
      if (frame.unreachableUrl) this.#failLoad(frame.unreachableUrl, "unreachable");
      // An empty page passes every guard, and would leave an empty window.
      else if (!frame.url.startsWith(productUrl)) this.load().catch(() => {});
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === id) this.#document.url = url;
      this.#announceNavigation({ url, mainFrame: frameId === id, sameDocument: true });
    });
    session.on("Page.loadEventFired", () => this.#document.finishLoading());
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (frameId === id && name === "networkIdle" && this.#document.isProductPage)
        this.#events.emit("idle");
    });
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") this.#events.emit("will-prevent-unload");
    });
  }

  #announceNavigation(navigation: PageEvents["navigation-started"][0]): void {
    this.#events.emit("navigation-started", navigation);
  }

  /** The main frame shows the product page only. */
  #mayOpen(url: string): boolean {
    const isReload = withoutHash(url) === withoutHash(this.#document.url);
    const isAllowed = isReload || withoutQuery(url) === productUrl;
    if (!isAllowed) logger.warn("Blocked unexpected main-window navigation:", url);
    return isAllowed;
  }

  #startDocument(url: string): void {
    this.#document.end();
    this.#document = new PageDocument(url, () => this.#events.emit("loaded"));
    this.#isCrashed = false;
    this.#events.emit("document-ended");
  }

  #receive(notice: PageNotice, context: BridgeContext): void {
    switch (notice.type) {
      case "socket":
        this.#connect(this.#document, notice.nonce);
        break;
      case "focus":
        this.#follower.onFocus(notice.hasFocus);
        break;
      case "resize":
        this.#follower.onResize();
        break;
      case "drop":
        this.#command(async ({ session }) =>
          context.call("deliverDrop", await droppedPaths(session, context, notice.count)),
        );
        break;
      default:
        this.#receiveOfFrame(notice, context, true);
    }
  }

  /** What concerns the window itself has no case here: frames have no say in that. */
  #receiveOfFrame(notice: PageNotice, context: BridgeContext, isMainFrame = false): void {
    switch (notice.type) {
      case "command":
        if (notice.command === "close" && !isMainFrame) this.#offerCloseKeys();
        else if (this.#services.menuRoles.has(notice.command))
          this.#follower.runRole(notice.command);
        break;
      case "context-menu":
        this.#command(() => this.#menus.request(notice, context));
        break;
      case "menu-choice":
        this.#menus.choose(notice.id);
        break;
      case "window-features":
        this.#children.noteFeatures(notice.features);
    }
  }

  /** Pressed in a frame, the keys still mean what they do in the page around it. */
  #offerCloseKeys(): void {
    this.#command(async ({ session }) => {
      const { result } = await session.send("Runtime.evaluate", { expression: pressCloseKeys });
      const wasTaken = result.value === false;
      if (!wasTaken) this.#follower.runRole("close");
    });
  }

  #connect(document: PageDocument, nonce: string): void {
    if (!document.isProductPage) return;
    const { ipc, sockets } = this.#services;
    const event = { sender: this };
    sockets.claim(nonce, (socket) =>
      document.connect(socket, (packet) => {
        ipc
          .receive(packet, event, (reply) => socket.send(reply))
          .catch((error: unknown) => logger.warn("Bad message from a window:", error));
      }),
    );
  }

  #failLoad(url: string, description: string): void {
    this.#events.emit("load-failed", { url, code: description, description });
  }

  #crash(details: { reason: string; exitCode: number }): void {
    // The browser's own page stands there now, and reloading it asks for this address again.
    this.#startDocument(this.#document.url);
    this.#isCrashed = true;
    this.#events.emit("process-gone", details);
  }

  #command(run: (target: Target) => Promise<unknown>): void {
    if (!this.#target) return;
    run(this.#target).catch((error: unknown) => logger.warn(`Page ${this.id}:`, error));
  }
}

const pressCloseKeys = `dispatchEvent(new KeyboardEvent("keydown", {
  key: "w", ${process.platform === "darwin" ? "metaKey" : "ctrlKey"}: true, cancelable: true
}))`;

const withoutHash = (url: string) => url.split("#", 1)[0];
const withoutQuery = (url: string) => url.split(/[?#]/, 1)[0];

/** The browser writes numbers as its own language does, which may not be that of the system's settings. */
async function writeNumbersAs(session: ProtocolSession, locale: string | undefined): Promise<void> {
  // The browser refuses this where a debugger has set another one.
  if (locale) await session.send("Emulation.setLocaleOverride", { locale }).catch(() => {});
}
