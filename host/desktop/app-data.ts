import { once } from "node:events";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { assertRoomFor, type BrowserOptions, startBrowser } from "./browser/browser-process.ts";
import { pageOrigin } from "./server/access.ts";
import { http } from "./server/node-http.ts";

const logger = createLogger("desktop");

const patienceMs = 60_000;
/** The user sees no window before an attempt has ended. */
const maxAttempts = 3;

/** What it takes to move the data of apps. */
export interface AppDataMove {
  /** The bridge script of this name. */
  script: string;
  /** Where previews have been shown so far. */
  origins: string[];
}

type Browser = Pick<BrowserOptions, "program" | "profile" | "crashDumps" | "flags">;

/**
 * By this feature, the browser keeps what an app stores in the preview's frame from the windows that the
 * app opens: an invoice that it shows there would be empty.
 */
export const storagePartitioning = "ThirdPartyStoragePartitioning";

/**
 * Moves what apps have stored to where a browser without `storagePartitioning` looks for it, in a profile
 * that was used with it. Returns false if that failed: then the feature is still needed, or apps would lose
 * sight of their data. The next starts try again, but not for ever.
 */
export async function uniteAppData(
  browser: Browser,
  readMove: () => Promise<AppDataMove>,
): Promise<boolean> {
  const { profile } = browser;
  const marker = join(profile, "app-data-united");
  if (existsSync(marker)) return true;
  try {
    if (existsSync(join(profile, "Default"))) {
      assertRoomFor(profile);
      // Grows by a character with each attempt, also with one that the user has cut short.
      const attempts = join(profile, "app-data-attempts");
      if ((statSync(attempts, { throwIfNoEntry: false })?.size ?? 0) >= maxAttempts) return false;
      appendFileSync(attempts, ".");
      await moveAppData(browser, await readMove());
    }
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    writeFileSync(marker, "");
    return true;
  } catch (error) {
    logger.error("The data of apps could not be moved:", error);
    return false;
  }
}

async function moveAppData(browser: Browser, { script, origins }: AppDataMove): Promise<void> {
  const server = http.createServer((_request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(`<!doctype html><body><script>${script}</script>`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  try {
    const { client, exited, stop } = await startBrowser({
      ...browser,
      hostRules: `MAP * 127.0.0.1:${(server.address() as AddressInfo).port}`,
      headless: true,
      openToTests: false,
      flags: [...(browser.flags ?? []), "--disable-popup-blocking"],
    });
    const move = async () => {
      const { targetId } = await client.send("Target.createTarget", { url: "about:blank" });
      const target = { targetId, flatten: true };
      const page = client.session((await client.send("Target.attachToTarget", target)).sessionId);
      await page.send("Page.enable");
      const loaded = new Promise((resolve) => page.on("Page.loadEventFired", resolve));
      await page.send("Page.navigate", { url: `${pageOrigin}/move-app-data` });
      await loaded;
      await Promise.all(
        origins.map(async (origin) => {
          const storageKey = `${origin}/^0${pageOrigin}`;
          // An app's own would answer in the place of our server.
          const storageTypes = "service_workers";
          const worker = { storageKey, storageTypes };
          // A browser that keeps nothing apart knows no such key.
          await page.send("Storage.clearDataForStorageKey", worker).catch(() => {});
          const { exceptionDetails } = await page.send("Runtime.evaluate", {
            expression: `bundled.moveAppData(${JSON.stringify(origin)})`,
            awaitPromise: true,
          });
          if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
        }),
      );
      // What the pages have stored is only written for sure when the browser ends by itself.
      client.send("Browser.close").catch(() => {});
      const { exitCode } = await exited;
      if (exitCode !== 0) throw new Error("The browser has died.");
    };
    await withTimeLimit(move(), patienceMs).finally(stop);
  } finally {
    server.close();
  }
}

/** Of files that the browser has just begun. */
const firstNumber = 2;

/**
 * Whether the browser has deleted what all apps had stored, and begun anew. It does where it can't read that, as after a
 * power failure, and where it could save nothing for some minutes. Then its files are counted anew; otherwise the number
 * grows with each session.
 */
export function hasLostAppData(profile: string): boolean {
  const file = join(profile, "Default", "Local Storage", "leveldb", "CURRENT");
  const note = join(profile, "app-data-number");
  const savedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (savedAt(file) <= savedAt(note)) return false;
  const text = readFileSync(file, "utf8").replace("MANIFEST-", "").trim();
  const last = existsSync(note) ? readFileSync(note, "utf8") : "";
  // A full disk may take no note: then the next look tells of the loss.
  writeWholeFileSync(note, text);
  // In a copy of the profile, as on a new computer, the files may be newer with nothing lost.
  const isFirst = Number.parseInt(text) === firstNumber;
  return (isFirst && text === last) || Number.parseInt(text) < Number.parseInt(last);
}
