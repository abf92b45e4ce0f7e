import { createLogger } from "#host/base/logging.ts";
import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";
import { findOwnWorld } from "./bridge-world.ts";

const logger = createLogger("desktop");

const patienceMs = 5_000;

/**
 * For a server that wants a password the browser shows a dialog, which covers the whole window. An app
 * that loads a picture from there again and again would lock the user out.
 *
 * To answer in the browser's place, we would have to see every request, which takes each page longer to
 * load. So the browser asks itself until the user has refused once. Then only the pages that he opens
 * still ask, each of them once.
 */
export class PasswordQuestions {
  readonly #browser: ProtocolClient;
  /** By the frame of each page that the user has opened: the request for which it has asked. */
  readonly #pages = new Map<string, string | undefined>();
  /** The frames that ask no more. */
  readonly #silent = new WeakMap<ProtocolSession, Promise<void>>();
  readonly #refusedHosts = new Set<string>();
  #answering: Promise<void> | undefined;

  constructor(browser: ProtocolClient) {
    this.#browser = browser;
  }

  allowPage(frameId: string): void {
    this.#pages.set(frameId, undefined);
  }

  /** Notices what is refused in a frame that has a process of its own, as each app has. */
  async follow(
    frame: ProtocolSession,
    /** All such frames of the window. */
    frames: ReadonlyMap<string, ProtocolSession>,
  ): Promise<void> {
    frame.on("Log.entryAdded", ({ entry: { source, text, url = "" } }) => {
      if (source !== "network" || !text.includes("status of 401")) return;
      if (this.#silent.has(frame) && this.#refusedHosts.has(new URL(url).host)) return;
      this.#noteRefusal(frame, url, frames).catch((error: unknown) =>
        logger.debug("A page may ask for a password again:", error),
      );
    });
    await frame.send("Log.enable");
  }

  async #noteRefusal(
    frame: ProtocolSession,
    url: string,
    frames: ReadonlyMap<string, ProtocolSession>,
  ): Promise<void> {
    // The preview's proxy lets an app's own API not ask, and many apps find out by it who is signed in.
    const expression = `${JSON.stringify(url)}.startsWith(origin + "/") && location.href.split("#")[0]`;
    const page = await evaluateUnseen(frame, expression);
    if (typeof page === "string" && page !== url) return;
    this.#refusedHosts.add(new URL(url).host);
    // Through the browser we see the requests of pages and workers that start from now on.
    this.#answering ??= this.#answer(this.#browser);
    await this.#answering;
    // One that is going elsewhere answers late.
    for (const one of frames.values()) this.#silence(one).catch(() => {});
    await this.#silence(frame);
    // While the user looked at the dialog, the pages may have gone on to ask, and each question waits for its turn.
    if (await wantsPassword(url))
      for (const one of frames.values()) evaluateUnseen(one, "stop()").catch(() => {});
    await frame.send("ServiceWorker.enable");
    await frame.send("ServiceWorker.stopAllWorkers");
    await frame.send("ServiceWorker.disable");
  }

  #silence(frame: ProtocolSession): Promise<void> {
    const isSilent = this.#silent.get(frame) ?? this.#answer(frame);
    this.#silent.set(frame, isSilent);
    return isSilent;
  }

  async #answer(requests: ProtocolSession): Promise<void> {
    requests.on("Fetch.requestPaused", ({ requestId }) => {
      // The page may have gone.
      requests.send("Fetch.continueRequest", { requestId }).catch(() => {});
    });
    requests.on("Fetch.authRequired", ({ requestId, frameId, resourceType, authChallenge }) => {
      const mayAsk =
        authChallenge.source === "Proxy" ||
        (resourceType === "Document" && this.#mayPageAsk(frameId, requestId));
      const authChallengeResponse = { response: mayAsk ? "Default" : "CancelAuth" } as const;
      requests.send("Fetch.continueWithAuth", { requestId, authChallengeResponse }).catch(() => {});
    });
    await requests.send("Fetch.enable", { patterns: [{}], handleAuthRequests: true });
  }

  /** After a wrong password the same request asks again. */
  #mayPageAsk(frameId: string, requestId: string): boolean {
    if (!this.#pages.has(frameId)) return false;
    const asked = this.#pages.get(frameId) ?? requestId;
    this.#pages.set(frameId, asked);
    return asked === requestId;
  }
}

/** Out of the page's reach, which may have functions of its own under these names. */
async function evaluateUnseen(frame: ProtocolSession, expression: string): Promise<unknown> {
  const { frameTree } = await frame.send("Page.getFrameTree");
  const contextId = await findOwnWorld(frame, frameTree.frame.id);
  const { result } = await frame.send("Runtime.evaluate", { expression, contextId });
  return result.value;
}

/**
 * Most servers refuse without a question, and the page's other requests go on. The browser doesn't tell which ones
 * ask, and while some questions wait, it sends that server nothing more.
 */
async function wantsPassword(url: string): Promise<boolean> {
  const signal = AbortSignal.timeout(patienceMs);
  const response = await fetch(url, { redirect: "manual", signal }).catch(() => undefined);
  await response?.body?.cancel();
  return response?.headers.has("www-authenticate") ?? false;
}
