import { createLogger } from "#host/base/logging.ts";
import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";

const logger = createLogger("desktop");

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
  #answering: Promise<void> | undefined;

  constructor(browser: ProtocolClient) {
    this.#browser = browser;
  }

  allowPage(frameId: string): void {
    this.#pages.set(frameId, undefined);
  }

  /** Notices what is refused in a frame that has a process of its own, as each app has. */
  async follow(frame: ProtocolSession): Promise<void> {
    const end = frame.on("Log.entryAdded", ({ entry: { source, text, url = "" } }) => {
      if (source !== "network" || !text.includes("status of 401")) return;
      this.#noteRefusal(frame, url)
        .then((isAnswered) => isAnswered && end())
        .catch((error: unknown) => logger.debug("A page may ask for a password again:", error));
    });
    await frame.send("Log.enable");
  }

  /** Returns whether all later questions of the frame are answered. */
  async #noteRefusal(frame: ProtocolSession, url: string): Promise<boolean> {
    // The preview's proxy lets an app's own API not ask, and many apps find out by it who is signed in.
    const expression = `${JSON.stringify(url)}.startsWith(origin + "/") && location.href.split("#")[0]`;
    const { result } = await frame.send("Runtime.evaluate", { expression });
    if (typeof result.value === "string" && result.value !== url) return false;
    // Through the browser we see the requests of pages and workers that start from now on.
    this.#answering ??= this.#answer(this.#browser);
    await Promise.all([this.#answering, this.#answer(frame)]);
    await frame.send("ServiceWorker.enable");
    await frame.send("ServiceWorker.stopAllWorkers");
    await frame.send("ServiceWorker.disable");
    return true;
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
