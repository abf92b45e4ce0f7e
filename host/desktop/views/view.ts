import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol/types/protocol.d.ts";
import type { WebSocket } from "ws";
import type { ViewScripts } from "#bridge/bridge-script/settings.ts";
import type { SurfaceMessage } from "#bridge/shared/embedded-view.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { TimeLimitError, untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import { Emitter } from "../emitter.ts";
import type {
  Dialogs,
  EmbeddedView,
  MayPost,
  PageDialog,
  ShellWindow,
  ViewEvents,
} from "../types.ts";
import { findOwnWorld, runInOwnWorld } from "../windows/bridge-world.ts";
import { followFrames } from "../windows/frames.ts";
import { endIfStuck } from "../windows/stuck-page.ts";
import { showFileChoosers, showPageDialogs } from "./page-dialogs.ts";
import { parseViewNotice } from "./page-notices.ts";
import type { ViewTarget } from "./partition.ts";
import { SurfaceLink } from "./surface-link.ts";
import { createViewSession } from "./view-session.ts";

const blankPage = "about:blank";
/** A page whose last picture or advertisement never comes is of use all the same. */
const longestLoadMs = 30_000;
/** Ends a script that never returns, which would block its page for good. */
const longestScriptMs = 30_000;
const ownMachine = /^https?:\/\/(?:localhost|127\.|\[::1\])/;

interface ViewContext {
  scripts: ViewScripts;
  dialogs: Dialogs;
  window: ShellWindow | null;
}

/** What a page may send, and the windows that it has opened. */
export interface FormRules {
  mayPost: MayPost | null;
  /** A page may send its form into any of them. */
  windows: Set<View>;
}

export class View implements EmbeddedView {
  readonly id = randomUUID();
  readonly #target: ViewTarget;
  readonly #context: ViewContext;
  readonly #session: ProtocolSession;
  readonly #surface: SurfaceLink;
  readonly #events = new Emitter<ViewEvents>();
  readonly on: EmbeddedView["on"] = (event, listener) => this.#events.on(event, listener);
  readonly #end = new AbortController();
  readonly formRules: FormRules;
  #judgesForms = false;
  /** In place of the common rule, for the page that is left and the one that comes. Other windows stay as they are. */
  #mayPostAsLeft: MayPost | null = null;
  /** To be called with whether the page that was to be left has gone. */
  #endLeaving: (hasGone: boolean) => void = () => {};
  /** Those with a process of their own, by their ids. */
  readonly #frames = new Map<string, ProtocolSession>();
  #dialog: PageDialog | null = null;
  #state = { url: "", title: "", isLoading: false };

  constructor(
    target: ViewTarget,
    context: ViewContext,
    formRules: FormRules = { mayPost: null, windows: new Set() },
  ) {
    this.formRules = formRules;
    formRules.windows.add(this);
    this.#target = target;
    this.#context = context;
    this.#session = createViewSession(target.session, this.#end.signal);
    this.#surface = new SurfaceLink(this.#session, () => {
      // What he presses himself he also sends.
      formRules.mayPost = null;
      this.#events.emit("pressed-by-user");
    });
    target.events.on("closed", () => this.close());
  }

  url = () => this.#state.url;
  title = () => this.#state.title;
  isLoading = () => this.#state.isLoading;
  isDestroyed = () => this.#end.signal.aborted;
  back = () => this.#moveInHistory(-1);
  forward = () => this.#moveInHistory(1);
  setSize = (width: number, height: number) => this.#surface.setSize(width, height);
  setVisible = (isVisible: boolean) => this.#surface.setVisible(isVisible);
  input = (message: SurfaceMessage) => this.#surface.operate(message);
  stayAwake = () => this.#surface.stayAwake();
  openDialog = () => this.#dialog;
  connect = (socket: WebSocket) => this.#surface.connect(socket);

  /** Prepares the page and lets it run. */
  async start(): Promise<void> {
    const session = this.#session;
    const { dialogs, window } = this.#context;
    this.#followNavigation();
    this.#followDialogs();
    showPageDialogs(session, dialogs, window, this.#end.signal);
    await Promise.all([
      // First of all: what the page begins with may be the answer to a form.
      this.formRules.mayPost && this.#holdAllForms(),
      this.#prepareFrame(session),
      followFrames(
        this.#target.browser,
        session,
        (frame) =>
          Promise.all([this.#prepareFrame(frame), this.#judgesForms && this.#holdForms(frame)]),
        this.#frames,
      ),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
    await this.#surface.start();
  }

  async load(url: string): Promise<void> {
    await this.#prepareToLeave(url, { isNew: true });
    const { errorText, isDownload } = await this.#session.send("Page.navigate", { url });
    if (errorText) {
      this.#endLeaving(false);
      // The browser calls this an aborted load.
      const description = isDownload ? "It is a download, and this browser keeps none" : errorText;
      this.#events.emit("load-failed", { url, description });
      throw new Error(`Failed to load ${url}: ${description}`);
    }
    await this.settle();
  }

  async settle(): Promise<void> {
    // A form is sent in a task of its own. The page may be gone before it replies.
    const pageIsIdle = this.act("afterQueuedTasks").catch(() => {});
    const loaded = pageIsIdle.then(() => this.#untilLoaded());
    // A page that shows a dialog loads no further until somebody answers.
    const asks = Promise.withResolvers<unknown>();
    const stop = this.on("dialog", asks.resolve);
    if (this.#dialog) asks.resolve(null);
    const settled = untilAborted(Promise.race([loaded, asks.promise]), this.#end.signal);
    await withTimeLimit(settled, longestLoadMs)
      .catch((error: unknown) => {
        if (!(error instanceof TimeLimitError)) throw error;
      })
      .finally(stop);
  }

  async reload(): Promise<void> {
    await this.#prepareToLeave(this.url());
    const { currentIndex, entries } = await this.#session.send("Page.getNavigationHistory");
    const { url, transitionType } = entries[currentIndex] ?? {};
    // Else the form would be sent again, and with it an order. A place in the same page keeps the form, too.
    const isForgotten =
      url?.includes("#") === true &&
      (await this.act("forgetForm").then(
        () => true,
        () => false,
      ));
    if (!url || transitionType !== "form_submit" || isForgotten) {
      await this.#session.send("Page.reload");
      return;
    }
    // The type is for the next time.
    const ask = (): Promise<unknown> =>
      this.#session.send("Page.navigate", { url, transitionType });
    const { mayPost } = this.formRules;
    if (!mayPost || !url.includes("?")) await ask();
    // By GET the address holds the whole form. The user may take longer to decide than anybody waits for a page.
    else
      mayPost({ url })
        .then((isAllowed) => isAllowed && ask())
        .catch(() => {
          // The page has gone.
        });
  }

  async stopLoading(): Promise<void> {
    await this.#session.send("Page.stopLoading");
  }

  evaluate(expression: string): Promise<unknown> {
    return this.#run(expression);
  }

  /** Out of the page's reach: it may replace any function, and read what its new one is called with. */
  readonly act: EmbeddedView["act"] = (name, ...args) => {
    const call = `bundled.${name}(...${JSON.stringify(args)})`;
    const expression = `(() => { ${this.#context.scripts.viewActions}; return ${call}; })()`;
    // After a click a page may open a window, or ask for a file.
    const userGesture = name === "clickField";
    const inOwnWorld = () =>
      findOwnWorld(this.#session, this.#target.id).then((contextId) =>
        this.#run(expression, { contextId, userGesture }),
      );
    const result = inOwnWorld().catch((error: unknown) => {
      // Another document has come in between.
      if (!errorMessage(error).includes("Cannot find context")) throw error;
      return inOwnWorld();
    });
    return result as Promise<never>;
  };

  async #run(
    expression: string,
    options: { contextId?: number; userGesture?: boolean } = {},
  ): Promise<unknown> {
    const reply = this.#session.send("Runtime.evaluate", {
      expression,
      ...options,
      awaitPromise: true,
      returnByValue: true,
      timeout: longestScriptMs,
    });
    const { result, exceptionDetails } = await reply.catch((error: unknown) => {
      if (!errorMessage(error).includes("Internal error")) throw error;
      throw new Error(`The script did not end within ${longestScriptMs / 1000} seconds.`);
    });
    if (exceptionDetails) throw new Error(thrownMessage(exceptionDetails));
    return result.unserializableValue ?? result.value;
  }

  async answerDialog(accept: boolean, text?: string): Promise<void> {
    await this.#session.send("Page.handleJavaScriptDialog", { accept, promptText: text });
  }

  async judgeForms(mayPost: MayPost | null): Promise<void> {
    this.formRules.mayPost = mayPost;
    const windows = mayPost ? [...this.formRules.windows] : [];
    await Promise.all(windows.map((view) => view.#holdAllForms()));
  }

  async #holdAllForms(): Promise<void> {
    this.#mayPostAsLeft = null;
    // It stays on: to end it would let go of a form that waits.
    if (this.#judgesForms) return;
    this.#judgesForms = true;
    const frames = [...this.#frames.values()].map((frame) =>
      this.#holdForms(frame).catch(() => {
        // It has gone.
      }),
    );
    await Promise.all([this.#holdForms(this.#session), ...frames]);
  }

  /** What is sent into a frame of another site passes only that frame's session. */
  async #holdForms(frame: ProtocolSession): Promise<void> {
    frame.on("Fetch.requestPaused", ({ requestId, request }) => {
      const mayPost = this.formRules.mayPost && (this.#mayPostAsLeft ?? this.formRules.mayPost);
      Promise.resolve(request.method === "GET" || !mayPost || mayPost(request))
        .then((isAllowed) =>
          isAllowed
            ? frame.send("Fetch.continueRequest", { requestId })
            : frame.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }),
        )
        .catch(() => {
          // The page has gone.
        });
    });
    await Promise.all([
      frame.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
      frame.send("Network.enable", { maxTotalBufferSize: 0 }),
      // A site's service worker would send the form itself, past us.
      frame.send("Network.setBypassServiceWorker", { bypass: true }),
    ]);
  }

  announce(opened: EmbeddedView): void {
    this.#events.emit("page-opened", opened);
  }

  close(): void {
    if (this.isDestroyed()) return;
    this.#end.abort(new Error("The browser page was closed."));
    this.formRules.windows.delete(this);
    this.#surface.dispose();
    this.#target.close();
    this.#events.emit("destroyed");
  }

  #prepareFrame(frame: ProtocolSession): Promise<unknown> {
    const { scripts, dialogs, window } = this.#context;
    frame.on("Page.fileChooserOpened", () => this.#events.emit("file-wanted"));
    return Promise.all([
      frame.send("Page.enable"),
      // For a site that asks for a passkey without checking whether it can.
      frame.send("WebAuthn.enable", { enableUI: false }),
      showFileChoosers(frame, dialogs, window),
      runInOwnWorld(frame, scripts.viewPage, (payload, evaluate) => {
        const notice = parseViewNotice(payload);
        if (notice?.type === "title") this.#change({ title: notice.title });
        else if (notice) this.#surface.pass(notice, (index) => evaluate(`chooseOption(${index})`));
      }),
    ]);
  }

  #followDialogs(): void {
    this.#session.on("Page.javascriptDialogOpening", ({ type, message }) => {
      this.#dialog = { type, message };
      this.#events.emit("dialog", this.#dialog);
    });
    this.#session.on("Page.javascriptDialogClosed", () => (this.#dialog = null));
  }

  #followNavigation(): void {
    const session = this.#session;
    const mainFrameId = this.#target.id;
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (frameId === mainFrameId) this.#change({ isLoading: true });
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === mainFrameId) this.#change({ isLoading: false });
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== mainFrameId) return;
      this.#endLeaving(false);
      this.#change({ url });
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== mainFrameId || frame.url === blankPage) return;
      const url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
      this.#change({ url, title: "" });
      this.#endLeaving(true);
      this.#surface.redraw();
    });
    session.on("Page.downloadWillBegin", ({ suggestedFilename }) =>
      this.#events.emit("download-refused", suggestedFilename),
    );
    session.on("Inspector.targetCrashed", () => {
      // The last picture of a crashed page stays, so the title has to tell.
      const description = "The page has crashed";
      this.#change({ isLoading: false, title: description });
      this.#events.emit("load-failed", { url: this.url(), description });
    });
  }

  #change(change: { url?: string; title?: string; isLoading?: boolean }): void {
    this.#state = { ...this.#state, ...change };
    // In a window without an address field, only the title tells whose page this is.
    const site = URL.parse(this.url())?.host;
    this.#surface.setTitle([site, this.title()].filter(Boolean).join(" – "));
    this.#events.emit("changed");
  }

  #untilLoaded(): Promise<void> | undefined {
    if (!this.isLoading()) return undefined;
    return new Promise((resolve) => {
      const stop = this.on("changed", () => {
        if (this.isLoading()) return;
        stop();
        resolve();
      });
    });
  }

  async #moveInHistory(step: number): Promise<void> {
    const { entries, currentIndex } = await this.#session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + step];
    if (!entry || entry.url === blankPage) return;
    // Without the cache the browser would send a form again to show its answer, also in a frame, and with it an order.
    await this.#prepareToLeave(entry.url, { needsCache: true });
    this.#refuseForm(entry.url);
    await this.#session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  async #prepareToLeave(
    nextUrl: string,
    { isNew = false, needsCache = false } = {},
  ): Promise<void> {
    this.#holdFormsUntilLeft(isNew ? undefined : nextUrl);
    // While the browser waits for a server it holds back commands, and the page would seem stuck.
    if (this.isLoading()) await this.stopLoading();
    await endIfStuck(this.#session);
    this.#useCache(needsCache || !ownMachine.test(nextUrl));
  }

  /**
   * What a page sends as it goes waits, and ends with it. A new page may send a form by itself, as sign-ins do that
   * lead on. One that comes again may have ordered something that way, such as "You are being led to your bank". An
   * address may also lead to a place in the same page, whose scripts may act then.
   */
  #holdFormsUntilLeft(knownUrl?: string): void {
    const { mayPost } = this.formRules;
    if (!mayPost) return;
    const { promise: hasGone, resolve } = Promise.withResolvers<boolean>();
    let comesAgain = false;
    this.#endLeaving = (isGone) => {
      // Else a sign-in has come in its place.
      if (isGone) comesAgain = this.url() === knownUrl;
      resolve(isGone);
    };
    this.#mayPostAsLeft = async (form) =>
      comesAgain ? mayPost(form) : (await hasGone) || mayPost(form);
  }

  /** The browser asks again for an answer that it may not keep, and the page would wait for itself to go. */
  #refuseForm(address: string): void {
    const mayPost = this.#mayPostAsLeft;
    if (!mayPost) return;
    const [answeredAt] = address.split("#");
    this.#mayPostAsLeft = async (form) => {
      if (form.url !== answeredAt) return mayPost(form);
      this.#endLeaving(false);
      return false;
    };
  }

  /**
   * Who looks at a page of his own has often just edited it. Many servers there name no time for a style or a
   * script, and the browser would go on with the old one for days.
   */
  #useCache(mayUse: boolean): void {
    const isNeeded = !mayUse || this.#judgesForms;
    const commands = isNeeded
      ? [
          this.#session.send("Network.enable", { maxTotalBufferSize: 0 }),
          this.#session.send("Network.setCacheDisabled", { cacheDisabled: !mayUse }),
        ]
      : [this.#session.send("Network.disable")];
    // A page that has crashed replies only once the next one is there.
    for (const command of commands) command.catch(() => {});
  }
}

function thrownMessage({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  const thrown = exception?.description ?? String(exception?.value ?? text);
  // A page may throw a million line breaks, and `\s` would look through them from each one.
  return thrown.replace(/\n[^\S\n]+at .*/s, "").replace(/^Error: /, "");
}
