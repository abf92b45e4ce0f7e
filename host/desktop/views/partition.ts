import { join } from "node:path";
import type { Protocol } from "devtools-protocol/types/protocol.d.ts";
import { createLogger } from "#host/base/logging.ts";
import { type BrowserProcess, startBrowser } from "../browser/browser-process.ts";
import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";
import { Emitter } from "../emitter.ts";
import { closedHostRules } from "../server/access.ts";
import type { MayRequest, PageRequest } from "../types.ts";

const logger = createLogger("desktop");

const unwantedFeatures = [
  // A page that comes back from this cache no longer reaches us with its notices.
  "BackForwardCache",
  // Fails a load of the address that is already on its way.
  "IgnoreDuplicateNavs",
  // Parts of a toolbar that nobody sees, in a process of their own that is never idle.
  "PreloadTopChromeWebUI",
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];

/**
 * The browser's own dialogs open where nobody sees them, and the page receives no input until they
 * close. So pages get no links to other programs, screen sharing, passkeys, account chooser or
 * payment sheet; sites then offer their ordinary forms.
 */
const withoutDialogs = {
  preferences: {
    policy: {
      url_blocklist: ["*"],
      // The last one is for the PDF reader.
      url_allowlist: ["http", "https", "about", "blob", "data", "chrome-extension"].map(
        (scheme) => `${scheme}://*`,
      ),
    },
  },
  flags: ["--use-fake-ui-for-media-stream=deny", "--disable-blink-features=WebAuth"],
  features: ["FedCm", "WebPayments"],
};

/** One page of a partition's browser. It waits to run until it is told to. */
export interface ViewTarget {
  id: string;
  browser: ProtocolClient;
  session: ProtocolSession;
  events: Emitter<{ popup: [target: ViewTarget]; closed: [] }>;
  close(): void;
}

interface PartitionOptions {
  program: string;
  profile: string;
  /** Whether what sites store goes to disk. */
  isKept: boolean;
  mayRequest?: MayRequest | undefined;
}

/** Requests go on without us, apart from documents and what this machine and its network may send. */
const judgedRequests: Protocol.Fetch.RequestPattern[] = [
  { resourceType: "Document" },
  ..."localhost *.localhost 127. 0. 10. 172. 192.168. ["
    .split(" ")
    .map((host) => ({ urlPattern: `http*://${host}*` })),
];

interface RunningBrowser {
  process: BrowserProcess;
  /** Names the in-memory store of a partition that is not kept. */
  context: { browserContextId?: string };
}

/** A store of cookies and site data, with a browser without windows that runs while it has pages. */
export class Partition {
  readonly #options: PartitionOptions;
  readonly #targets = new Map<string, ViewTarget>();
  #running: RunningBrowser | null = null;
  #isOpening = false;
  #queue: Promise<unknown> = Promise.resolve();
  /** Cookies without an end date last until we quit, though the browser forgets them with its last page. */
  #sessionCookies: Protocol.Network.CookieParam[] = [];

  constructor(options: PartitionOptions) {
    this.#options = options;
  }

  openPage(): Promise<ViewTarget> {
    return this.#inTurn(async () => {
      const { process, context } = (this.#running ??= await this.#start());
      const page = { url: "about:blank", newWindow: true, ...context };
      // The browser announces a page before it replies.
      this.#isOpening = true;
      const { targetId } = await process.client
        .send("Target.createTarget", page)
        .finally(() => (this.#isOpening = false));
      const target = this.#targets.get(targetId);
      if (!target) throw new Error("The browser opened no page.");
      return target;
    });
  }

  stop(): Promise<void> {
    return this.#inTurn(async () => this.#running?.process.stop());
  }

  /** A page must not open in a browser that is ending. */
  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#queue.then(work);
    this.#queue = result.catch(() => {});
    return result;
  }

  async #start(): Promise<RunningBrowser> {
    const { program, profile, isKept, mayRequest } = this.#options;
    const context: RunningBrowser["context"] = {};
    const process = await startBrowser({
      program,
      profile,
      // Not among ours: they would count as crashes of the product.
      crashDumps: join(profile, "crashes"),
      hostRules: closedHostRules,
      headless: true,
      openToTests: false,
      preferences: withoutDialogs.preferences,
      // A page could show another site there, unseen, and get the agent to press something on it.
      hasNoFrameCookies: true,
      flags: withoutDialogs.flags,
      disabledFeatures: [...unwantedFeatures, ...withoutDialogs.features],
      prepare: async (browser) => {
        this.#follow(browser);
        if (!isKept) Object.assign(context, await browser.send("Target.createBrowserContext", {}));
        await Promise.all([
          browser.send("Target.setAutoAttach", {
            autoAttach: true,
            waitForDebuggerOnStart: true,
            flatten: true,
            filter: [{ type: "page" }],
          }),
          // Nothing would tell the user of a file that a page has put on the disk.
          browser.send("Browser.setDownloadBehavior", { behavior: "deny", ...context }),
          mayRequest &&
            judgeRequests(browser, (request, frameId) =>
              mayRequest({ ...request, isPage: request.isDocument && this.#targets.has(frameId) }),
            ),
          browser
            .send("Storage.setCookies", { cookies: this.#sessionCookies.splice(0), ...context })
            .catch((error: unknown) => logger.warn("Session cookies were not restored:", error)),
        ]);
      },
    });
    void process.exited.then(() => {
      this.#running = null;
      for (const id of this.#targets.keys()) this.#forget(id);
    });
    return { process, context };
  }

  #follow(browser: ProtocolClient): void {
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const { targetId: id, openerId = "" } = targetInfo;
      const target: ViewTarget = {
        id,
        browser,
        session: browser.session(sessionId),
        events: new Emitter(),
        close: () => this.#close(target),
      };
      // The page of a middle click names no opener, and must not stay unseen.
      const isOurs = this.#isOpening && !openerId;
      const opener = this.#targets.get(openerId) ?? this.#targets.values().next().value;
      this.#targets.set(id, target);
      if (!isOurs) opener?.events.emit("popup", target);
    });
    browser.on("Target.detachedFromTarget", ({ targetId = "" }) => this.#forget(targetId));
  }

  #forget(id: string): void {
    const target = this.#targets.get(id);
    this.#targets.delete(id);
    target?.events.emit("closed");
  }

  #close({ id, browser }: ViewTarget): void {
    this.#inTurn(async () => {
      this.#forget(id);
      if (browser.isClosed) return;
      if (this.#targets.size > 0) {
        await browser.send("Target.closeTarget", { targetId: id });
        return;
      }
      if (this.#options.isKept) this.#sessionCookies = await readSessionCookies(browser);
      const process = this.#running?.process;
      await Promise.all([process?.stop(), process?.exited]);
    }).catch((error: unknown) => logger.debug("A view's page had already gone:", error));
  }
}

/** Also those of workers, and each step of a redirect. */
async function judgeRequests(
  browser: ProtocolClient,
  mayRequest: (
    request: Pick<PageRequest, "url" | "isDocument">,
    frameId: string,
  ) => Promise<boolean>,
): Promise<void> {
  browser.on("Fetch.requestPaused", ({ requestId, request, resourceType, frameId }) => {
    const isDocument = resourceType === "Document";
    mayRequest({ url: request.url, isDocument }, frameId)
      .catch(() => false)
      .then((isAllowed) =>
        isAllowed
          ? browser.send("Fetch.continueRequest", { requestId })
          : browser.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" }),
      )
      .catch(() => {
        // The page has gone.
      });
  });
  await browser.send("Fetch.enable", { patterns: judgedRequests });
}

async function readSessionCookies(
  browser: ProtocolClient,
): Promise<Protocol.Network.CookieParam[]> {
  const { cookies } = await browser.send("Storage.getCookies");
  return cookies
    .filter(({ session }) => session)
    .map((cookie) => ({ ...cookie, expires: undefined }));
}
