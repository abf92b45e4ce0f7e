/*
 * Measures the studio's window with a seeded database and provider, in three ways: reloads of one
 * page, full restarts, and clicks between tabs. Functions handed to the page leave marks and read
 * its performance timeline, and the figures are computed from those entries. The seeding and the
 * stored tabs must come before the reloads, and the script size is read after the last of them.
 */
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { primaryWindowSessionId } from "../bridge/shared/window-sessions.ts";
import { addChatHistory } from "../host/core/database/test-support/fixtures.ts";
import { openDatabase } from "../host/core/database/open.ts";
import { Studio } from "../e2e/studio.ts";
import { type Figure, median, startScriptClock } from "./measure.ts";

const loads = 15;
const starts = 5;
const switches = 40;
const tab = "[draggable] [aria-current]";

/** The window of someone with 100 chats, of which 10 are open: its first screen, then its tabs. */
export async function benchmarkWindow(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    const database = openDatabase(join(studio.userData, "morvint.db"));
    addChatHistory(database, { chats: 100, messagesPerChat: 20 });
    database.$client.close();
    // Whoever has so many chats has a provider too. Without one, each chat ends with a setup panel.
    await studio.seedSettings({ providerSettings: { openai: { apiKey: { value: "sk-x" } } } });
    const page = await studio.window();
    // The page must be loaded before its local storage can be filled.
    await page.locator("main").waitFor();
    await page.evaluate(storeOpenTabs, primaryWindowSessionId);
    // Takes effect from the next load on, so the first reload is also the first to leave a mark.
    await page.addInitScript(noteWhenUsable, tab);
    const usable: number[] = [];
    for (let load = 0; load < loads; load++) {
      await page.reload();
      usable.push(await timeUntil(page, "usable"));
    }
    // The timeline starts anew with each load, so this counts the scripts of the last reload
    // alone.
    const scripts = await scriptSize(page);
    const switched = await switchTime(page);
    const painted: number[] = [];
    for (let start = 0; start < starts; start++) {
      await studio.quit();
      await studio.launch();
      // The init script was added to the page of the first launch and does not carry over to a
      // relaunched window. The browser's own paint entry serves here instead.
      painted.push(await timeUntil(await studio.window(), "first-contentful-paint"));
    }
    return [
      {
        what: "first byte of the page to a usable window",
        ours: median(usable),
        unit: "ms",
        aim: 300,
      },
      { what: "the same while the browser itself still starts", ours: median(painted), unit: "ms" },
      { what: "scripts that the first screen loads", ours: scripts, unit: "kB" },
      { what: "script run by a switch to another tab", ours: switched, unit: "ms", aim: 16 },
    ];
  } finally {
    await studio.stop();
  }
}

/**
 * Runs in the page, so it can use nothing from this module but its argument. Chats 1 to 10 get a
 * tab each, which relies on the seeded chats having ids from 1, and the first tab is selected.
 */
function storeOpenTabs(windowSessionId: string): void {
  const tabs = Array.from({ length: 10 }, (_, index) => ({
    tabInstanceId: crypto.randomUUID(),
    chatId: index + 1,
  }));
  localStorage.setItem(
    `chat-tab-session-v2:${windowSessionId}`,
    JSON.stringify({
      version: 2,
      windowSessionId,
      tabs,
      selectedTabInstanceId: tabs[0]?.tabInstanceId,
      closedChatIds: [],
      updatedAt: Date.now(),
    }),
  );
}

/** A window is usable once its page and tabs are painted and it has time for the user. */
function noteWhenUsable(selector: string): void {
  const observer = new MutationObserver(() => {
    if (!document.querySelector(selector) || !document.querySelector("main *")) return;
    // Stops at the first match, so that a load leaves a single mark however often the page changes
    // later.
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => performance.mark("usable")));
  });
  // The script runs before the page has any content, so the document itself is the one thing there
  // to observe.
  observer.observe(document, { childList: true, subtree: true });
}

/** From the page's first byte to an entry of its own timeline. */
export async function timeUntil(page: Page, entry: string): Promise<number> {
  // The entry may not exist yet, so this waits for it before reading.
  await page.waitForFunction((name) => performance.getEntriesByName(name).length > 0, entry);
  return await page.evaluate((name) => {
    const [reached] = performance.getEntriesByName(name);
    const [document] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
    // Both times count from the start of the same navigation. A mark at 340 ms with the first byte
    // at 40 ms gives 300 ms.
    return (reached?.startTime ?? 0) - (document?.responseStart ?? 0);
  }, entry);
}

export function scriptSize(page: Page): Promise<number> {
  return page.evaluate(() => {
    const resources = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
    const scripts = resources.filter(({ name }) => name.endsWith(".js"));
    // Sizes are those after decompression, so they do not depend on how the scripts were sent:
    // 1,250,000 bytes give 1,250 kB.
    return scripts.reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0) / 1000;
  });
}

/**
 * Goes back and forth between the first two tabs, so that each click after the first lands on the
 * tab that the previous one left.
 */
async function switchTime(page: Page): Promise<number> {
  const scriptTime = await startScriptClock(page);
  const times: number[] = [];
  for (let round = 0; round < switches; round++) {
    // The place is looked up in each round in case the tabs have moved, and before the clock is
    // read, so that the look-up is not counted.
    const box = await page
      .locator(tab)
      .nth(round % 2)
      .boundingBox();
    if (!box) throw new Error("The tabs have gone.");
    const before = await scriptTime();
    await page.mouse.click(box.x + box.width / 2, box.y + box.height / 2);
    // Gives the work that follows the click time to run before the second reading.
    await page.waitForTimeout(100);
    times.push((await scriptTime()) - before);
  }
  return median(times);
}
