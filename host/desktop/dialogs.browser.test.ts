/*
 * Runs the message box in a real headless Chromium and checks which button index comes back for a
 * click, a key or a closed window. One browser serves the whole file; `boxWith` wraps a single
 * user action into an `OpenBox` that opens its own page and hands the page's answer to
 * `createDialogs`. The last test needs no page: its window opener rejects, and a recording `run`
 * shows which system program gets the error instead.
 */
import { type Browser, chromium } from "@playwright/test";
import { afterAll, beforeAll, expect, test } from "vitest";
import { headlessBrowser } from "#testing/browser-flags.ts";
import { createDialogs } from "./dialogs.ts";
import { thisSystem } from "./system.ts";
import { patienceMs } from "./test-support/patient-browser.ts";
import type { OpenBox } from "./types.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: headlessBrowser });
});
afterAll(() => browser.close());

/** Shows the box in a page, where the user does one thing. */
function boxWith(
  act: (page: Awaited<ReturnType<Browser["newPage"]>>) => Promise<unknown>,
): OpenBox {
  return async ({ html, width, height }) => {
    const page = await browser.newPage({ viewport: { width, height } });
    page.setDefaultTimeout(patienceMs);
    // Settled by the page's call of `answer` or by its closing, whichever comes first. A promise
    // keeps its first result, so a close that follows a click can't turn the answer into null.
    const answer = Promise.withResolvers<string | null>();
    await page.exposeFunction("answer", answer.resolve);
    page.on("close", () => answer.resolve(null));
    await page.setContent(`<!doctype html>${html}`);
    // The default button gets the focus only with the first frame.
    await page.locator("button:focus").waitFor();
    await act(page);
    return answer.promise;
  };
}

const box = { message: "Import <b>old</b> data?", detail: "A & B", buttons: ["Import", "Not now"] };

// The number is an index into `box.buttons`. A closed page answers null, which `message` turns
// into the last button: 2 - 1 = 1.
test.each<[string, Parameters<typeof boxWith>[0], number]>([
  ["a click", (page) => page.getByRole("button", { name: "Import" }).click(), 0],
  ["Enter", (page) => page.keyboard.press("Enter"), 0],
  ["Escape", (page) => page.keyboard.press("Escape"), 1],
  ["closing the window", (page) => page.close(), 1],
])("a message box answers %s", async (_case, act, index) => {
  expect(await createDialogs({ openWindow: boxWith(act) }).message(null, box)).toBe(index);
});

test("shows texts as they are", async () => {
  let seen = "";
  const openWindow = boxWith(async (page) => {
    seen = await page.getByRole("alertdialog").innerText();
    await page.close();
  });
  await createDialogs({ openWindow }).message(null, box);
  // The `<b>` and the `&` must come back literally, which they do only if the page escapes both
  // texts.
  expect(seen.split(/\n+/)).toEqual([box.message, box.detail]);
});

test("an error reaches the user without a browser too", async () => {
  const openWindow = () => Promise.reject(new Error("The browser has gone."));
  const calls: string[][] = [];
  const system = (platform: NodeJS.Platform) => ({
    ...thisSystem,
    platform,
    run: async (program: string, args: string[]) => {
      calls.push([program, ...args]);
      return { code: 0, output: "", timedOut: false };
    },
  });
  for (const platform of ["linux", "darwin"] as const)
    await createDialogs({ openWindow, system: system(platform) }).error("Failed", "No <disk>");
  expect(calls).toEqual([
    ["zenity", "--error", "--no-markup", "--title=Failed", "--text=No <disk>"],
    ["/usr/bin/osascript", "-e", expect.stringContaining("display alert"), "Failed", "No <disk>"],
  ]);
});
