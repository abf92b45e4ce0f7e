import { randomUUID } from "node:crypto";
import type { BrowserProcess } from "../browser/browser-process.ts";
import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";
import { Emitter } from "../emitter.ts";
import { pageOrigin } from "../server/access.ts";

type TargetEvents = {
  /** The page opened a window, which waits until `answer` is called. */
  "child-opened": [child: { openerFrameId?: string; answer(isAllowed: boolean): void }];
  /** Not when the browser itself dies. */
  closed: [];
  crashed: [details: { reason: string; exitCode: number }];
};

/** One page of the running browser, with the means to drive it. */
export interface Target {
  id: string;
  browser: ProtocolClient;
  session: ProtocolSession;
  events: Emitter<TargetEvents>;
}

const openTimeout = 15_000;

/** Knows the pages that the browser opens, and leads each to whoever waits for it. */
export class Targets {
  readonly #browser: BrowserProcess;
  readonly #awaited = new Map<string, (target: Target) => void>();
  readonly #open = new Map<string, Target>();

  constructor(browser: BrowserProcess) {
    this.#browser = browser;
    const { client } = browser;
    client.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const id = targetInfo.targetId;
      const session = client.session(sessionId);
      const run = () => session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
      const close = () => client.send("Target.closeTarget", { targetId: id }).catch(() => {});
      const awaited = this.#awaited.get(targetInfo.url);
      const opener = targetInfo.openerId;
      if (awaited) {
        const target = { id, browser: client, session, events: new Emitter<TargetEvents>() };
        this.#open.set(id, target);
        awaited(target);
      } else if (opener === undefined) {
        // The browser's own, such as developer tools.
        void run();
      } else {
        const answer = (isAllowed: boolean) => void (isAllowed ? run() : close());
        const { openerFrameId } = targetInfo;
        // A window that a page opened may open no further ones.
        if (!this.#open.has(opener)) answer(false);
        this.#open.get(opener)?.events.emit("child-opened", {
          ...(openerFrameId && { openerFrameId }),
          answer,
        });
      }
    });
    client.on("Target.detachedFromTarget", ({ targetId = "" }) => {
      this.#open.get(targetId)?.events.emit("closed");
      this.#open.delete(targetId);
    });
    client.on("Target.targetCrashed", ({ targetId, status, errorCode }) =>
      this.#open.get(targetId)?.events.emit("crashed", { reason: status, exitCode: errorCode }),
    );
  }

  async listen(): Promise<void> {
    const { client } = this.#browser;
    await Promise.all([
      client.send("Target.setAutoAttach", {
        autoAttach: true,
        // A page that runs already would miss what is set up for it.
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
      // The browser tells how a page died only to those who follow all pages.
      client.send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] }),
    ]);
  }

  /** Opens a window on a page that waits for `Runtime.runIfWaitingForDebugger`. */
  async openWindow(path: string): Promise<Target> {
    // The browser does not tell which window belongs to which call, but the address does.
    const url = `${pageOrigin}${path}?${randomUUID()}`;
    const { promise, resolve, reject } = Promise.withResolvers<Target>();
    const timer = setTimeout(() => reject(new Error("The browser opened no window.")), openTimeout);
    this.#awaited.set(url, resolve);
    this.#browser.openAppWindow(url).catch(reject);
    try {
      return await promise;
    } finally {
      clearTimeout(timer);
      this.#awaited.delete(url);
    }
  }
}
