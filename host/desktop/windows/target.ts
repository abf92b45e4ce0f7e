import { randomUUID } from "node:crypto";
import { openTimeout } from "../browser/app-window.ts";
import type { BrowserProcess } from "../browser/browser-process.ts";
import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";
import { Emitter } from "../emitter.ts";
import { pageOrigin } from "../server/access.ts";
import type { BrowserCommands } from "../types.ts";
import { PasswordQuestions } from "./password-questions.ts";

type TargetEvents = {
  /** The page opened a window, which waits until `answer` is called. */
  "child-opened": [
    child: { sessionId: string; openerFrameId?: string; answer(isAllowed: boolean): void },
  ];
  /** Not when the browser itself dies. */
  closed: [];
  crashed: [details: { reason: string; exitCode: number }];
  /** One has opened, in this window or another one, so long after the former one was closed. */
  "print-dialog": [msSinceFormer: number];
};

/** One page of the running browser, with the means to drive it. */
interface OpenTarget {
  id: string;
  browser: ProtocolClient;
  session: ProtocolSession;
  events: Emitter<TargetEvents>;
  passwords: PasswordQuestions;
}

/** The page of a window that we have opened. */
export interface Target extends OpenTarget {
  /** Lets the page load for which the window was opened. */
  begin(): void;
}

/** Makes the browser tell of its pages, before it has any. */
export async function announceTargets(browser: BrowserCommands): Promise<void> {
  await Promise.all([
    browser.send("Target.setAutoAttach", {
      autoAttach: true,
      // A page that runs already would miss what is set up for it.
      waitForDebuggerOnStart: true,
      flatten: true,
    }),
    // The browser tells how a page died only to those who follow all pages.
    browser.send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] }),
  ]);
}

/** Knows the pages that the browser opens, and leads each to whoever waits for it. */
export class Targets {
  readonly #browser: BrowserProcess;
  readonly #hold: (url: string) => () => void;
  readonly #awaited = new Map<string, (target: OpenTarget) => void>();
  readonly #open = new Map<string, OpenTarget>();

  /** `hold` keeps the request for a page waiting until the returned function is called. */
  constructor(browser: BrowserProcess, hold: (url: string) => () => void) {
    this.#browser = browser;
    this.#hold = hold;
    const { client } = browser;
    const passwords = new PasswordQuestions(client);
    client.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const id = targetInfo.targetId;
      const session = client.session(sessionId);
      const run = () => session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
      const close = () => client.send("Target.closeTarget", { targetId: id }).catch(() => {});
      const awaited = this.#awaited.get(targetInfo.url);
      const opener = targetInfo.openerId;
      passwords.allowPage(id);
      if (awaited) {
        const events = new Emitter<TargetEvents>();
        const target = { id, browser: client, session, events, passwords };
        this.#open.set(id, target);
        awaited(target);
      } else if (opener === undefined) {
        // The browser's own, such as developer tools.
        void run();
      } else {
        const answer = (isAllowed: boolean) => {
          // A window that closes while it waits may leave its opener waiting for ever.
          void run();
          if (!isAllowed) void close();
        };
        const { openerFrameId } = targetInfo;
        // A window that a page opened may open no further ones.
        if (!this.#open.has(opener)) answer(false);
        this.#open.get(opener)?.events.emit("child-opened", {
          sessionId,
          ...(openerFrameId && { openerFrameId }),
          answer,
        });
      }
    });
    const printDialogs = new Set<string>();
    let printDialogClosedAt = -Infinity;
    client.on("Target.targetInfoChanged", ({ targetInfo: { targetId, url } }) => {
      if (url !== "chrome://print/" || printDialogs.has(targetId)) return;
      printDialogs.add(targetId);
      const msSinceFormer = performance.now() - printDialogClosedAt;
      for (const { events } of this.#open.values()) events.emit("print-dialog", msSinceFormer);
    });
    client.on("Target.detachedFromTarget", ({ targetId = "" }) => {
      if (printDialogs.delete(targetId)) printDialogClosedAt = performance.now();
      this.#open.get(targetId)?.events.emit("closed");
      this.#open.delete(targetId);
    });
    client.on("Target.targetCrashed", ({ targetId, status, errorCode }) =>
      this.#open.get(targetId)?.events.emit("crashed", { reason: status, exitCode: errorCode }),
    );
  }

  /** Opens a window on a page of our own, which loads after `begin` and not before `prepared`. */
  async openWindow(path: string, prepared: Promise<unknown>): Promise<Target> {
    // The browser does not tell which window belongs to which call, but the address does.
    const url = `${pageOrigin}${path}?window=${randomUUID()}`;
    // What is set up for a page reaches its first document only while the browser waits for it.
    const release = this.#hold(url);
    const begin = () => void prepared.then(release);
    const { promise, resolve, reject } = Promise.withResolvers<Target>();
    const timer = setTimeout(() => reject(new Error("The browser opened no window.")), openTimeout);
    this.#awaited.set(url, (target) => resolve({ ...target, begin }));
    this.#browser.openAppWindow(url).catch(reject);
    try {
      return await promise;
    } catch (error) {
      release();
      throw error;
    } finally {
      clearTimeout(timer);
      this.#awaited.delete(url);
    }
  }
}
