import { readFileSync } from "node:fs";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { pageOrigin } from "./server/access.ts";
import type { BrowserCommands, Session } from "./types.ts";

interface SessionDataOptions {
  browser: BrowserCommands;
  /** Some page of the product, or null: the browser takes certain commands only through a page. */
  page(): BrowserCommands | null;
  /** Where the origins of previewed apps are kept: the browser does not list what it stores. */
  file: string;
}

/** What previewed apps keep in the browser. The product page's own storage is never touched. */
export class SessionData implements Session {
  readonly #options: SessionDataOptions;
  readonly #origins: Set<string>;

  constructor(options: SessionDataOptions) {
    this.#options = options;
    this.#origins = new Set(readOrigins(options.file));
  }

  /** To be called for each document that a page loads in one of its frames. */
  remember(url: string): void {
    const origin = previewOrigin(url);
    if (!origin || this.#origins.has(origin)) return;
    this.#origins.add(origin);
    this.#save();
  }

  async clear(): Promise<void> {
    const shown = await this.#shownOrigins();
    await this.#clearCookies();
    for (const origin of new Set([...this.#origins, ...shown]))
      await this.#clearStorage(origin, "local_storage");
    this.#origins.clear();
    for (const origin of shown) this.#origins.add(origin);
    this.#save();
  }

  async clearOrigin(origin: string): Promise<void> {
    await this.#clearStorage(
      new URL(origin).origin,
      "cookies,local_storage,indexeddb,service_workers,cache_storage",
    );
  }

  async #shownOrigins(): Promise<string[]> {
    const { targetInfos } = await this.#options.browser.send("Target.getTargets", { filter: [{}] });
    return targetInfos.flatMap(({ url }) => previewOrigin(url) ?? []);
  }

  /** Lets all cookies expire but the one that lets the product page in. */
  async #clearCookies(): Promise<void> {
    const { hostname } = new URL(pageOrigin);
    await expireCookies(this.#options.browser, ({ domain }) => domain !== hostname);
  }

  async #clearStorage(origin: string, storageTypes: string): Promise<void> {
    const page = this.#options.page();
    if (!page) throw new Error("The preview's data can only be cleared while a window is open.");
    await page.send("Storage.clearDataForOrigin", { origin, storageTypes });
    // An app in a frame has a storage of its own, apart from what it keeps in a window.
    const storageKey = `${origin}/^0${pageOrigin}`;
    await page.send("Storage.clearDataForStorageKey", { storageKey, storageTypes });
  }

  #save(): void {
    writeWholeFileSync(this.#options.file, JSON.stringify([...this.#origins]));
  }
}

export async function expireCookies(
  browser: BrowserCommands,
  isUnwanted: (cookie: { domain: string; value: string }) => boolean,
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

function previewOrigin(url: string): string | null {
  const { protocol, origin } = URL.parse(url) ?? {};
  const isWeb = protocol === "http:" || protocol === "https:";
  return isWeb && origin && origin !== pageOrigin ? origin : null;
}

function readOrigins(file: string): string[] {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as string[];
  } catch {
    return [];
  }
}
