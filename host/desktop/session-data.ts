import { untilAborted } from "#host/base/time-limit.ts";
import { pageOrigin } from "./server/access.ts";
import type { BrowserCommands, Session } from "./types.ts";

interface SessionDataOptions {
  browser: BrowserCommands;
  /** Some page of the product, or null: the browser takes certain commands only through a page. */
  page(): BrowserCommands | null;
}

const storageTypes = "local_storage,service_workers";
/** Those of the app, and the copies that its page keeps of what the user enters. */
const typesWithCopies = `${storageTypes},indexeddb,cache_storage`;

/** Fewer pieces cost less; while the browser sends one, the page's other messages wait. */
const pieceBytes = 1 << 18;

/**
 * What previewed apps keep in the browser, and its way into the network. The product page's own storage is
 * never touched.
 */
export class SessionData implements Session {
  readonly #options: SessionDataOptions;

  constructor(options: SessionDataOptions) {
    this.#options = options;
  }

  async clearOrigin(url: string, { keepsCopies } = { keepsCopies: false }): Promise<void> {
    const { browser } = this.#options;
    const page = this.#options.page();
    if (!page) throw new Error("The preview's data can only be cleared while a window is open.");
    const { origin, hostname, port } = new URL(url);
    // A host's ports share their cookies, and each previewed app has a port of its own.
    await expireCookies(
      browser,
      ({ domain, sourcePort }) => domain === hostname && sourcePort === Number(port),
    );
    const types = keepsCopies ? storageTypes : typesWithCopies;
    await page.send("Storage.clearDataForOrigin", { origin, storageTypes: types });
    // The data of frames is still apart if it could not be moved. Otherwise the browser knows no such key.
    const storageKey = `${origin}/^0${pageOrigin}`;
    const apart = { storageKey, storageTypes: types };
    await page.send("Storage.clearDataForStorageKey", apart).catch(() => {});
    // The copies have a bucket of their own.
    for (const key of keepsCopies ? [`${origin}/`, storageKey] : []) {
      const bucket = { storageKey: key, name: "_default" };
      await page.send("Storage.deleteStorageBucket", { bucket }).catch(() => {});
    }
  }

  async fetch(url: string, { signal }: { signal: AbortSignal }): Promise<Response> {
    const page = this.#options.page();
    if (!page) return fetch(url, { signal });
    const { frameTree } = await page.send("Page.getFrameTree");
    const loading = page.send("Network.loadNetworkResource", {
      frameId: frameTree.frame.id,
      url,
      options: { disableCache: true, includeCredentials: false },
    });
    const { resource } = await untilAborted(loading, signal);
    const { httpStatusCode: status, stream: handle } = resource;
    if (!status) throw new Error(resource.netErrorName ?? "The browser could not load it.");
    const headers = new Headers(resource.headers);
    if (!handle) return new Response(null, { status, headers });
    const close = () => void page.send("IO.close", { handle }).catch(() => {});
    signal.addEventListener("abort", close, { once: true });
    const body = new ReadableStream<Uint8Array>({
      async pull(controller) {
        const reading = page.send("IO.read", { handle, size: pieceBytes });
        const { data, base64Encoded, eof } = await untilAborted(reading, signal);
        if (data) controller.enqueue(Buffer.from(data, base64Encoded ? "base64" : "utf8"));
        if (!eof) return;
        controller.close();
        close();
      },
      cancel: close,
    });
    return new Response(body, { status, headers });
  }
}

export async function expireCookies(
  browser: BrowserCommands,
  isUnwanted: (cookie: { domain: string; value: string; sourcePort: number }) => boolean,
): Promise<void> {
  const { cookies } = await browser.send("Storage.getCookies");
  await browser.send("Storage.setCookies", {
    cookies: cookies.filter(isUnwanted).map(({ name, domain, path, secure, partitionKey }) => ({
      name,
      value: "",
      domain,
      path,
      secure,
      ...(partitionKey && { partitionKey }),
      expires: 1,
    })),
  });
}
