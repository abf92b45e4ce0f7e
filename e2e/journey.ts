import { expect as expectPage, type Page } from "@playwright/test";
import { afterAll, afterEach, beforeAll } from "vitest";
import { patienceMs } from "#host/desktop/test-support/patient-browser.ts";
import { testBrowserFlags } from "#testing/browser-flags.ts";
import { Studio, type StudioOptions } from "./studio.ts";

/** Left to itself, `waitForFunction` asks before each frame, for which the page has to draw one. */
export const calmly = { polling: 50 };

/**
 * Waits for what a page shows. As long as that is missing, Playwright describes the whole page again and again, so
 * what only has to appear or go is awaited by `waitFor`.
 */
export const see = expectPage.configure({ timeout: patienceMs });

/**
 * Does what shows a text for a moment only, as toasts do, and waits for that text. The page itself looks
 * for it: on a busy machine it may be gone before Playwright asks.
 */
export async function seeBriefly(
  page: Page,
  text: string | RegExp,
  act: () => Promise<unknown>,
): Promise<void> {
  const search = await page.evaluateHandle((expected) => {
    const state = { hasFound: false };
    const observer = new MutationObserver(() => {
      if (!document.body.textContent.match(expected)) return;
      state.hasFound = true;
      observer.disconnect();
    });
    observer.observe(document.body, { childList: true, characterData: true, subtree: true });
    return state;
  }, text);
  await act();
  await page.waitForFunction(({ hasFound }) => hasFound, search, calmly);
}

/**
 * Does what shows a button for a few seconds only, and has the page press it as soon as it is there:
 * on a busy machine a click from here may take longer.
 */
export async function pressBriefly(
  page: Page,
  label: string,
  act: () => Promise<unknown>,
): Promise<void> {
  const hasPressed = page.waitForFunction(
    (text) => {
      const buttons = [...document.querySelectorAll("button")];
      const button = buttons.find(({ textContent }) => textContent === text);
      button?.click();
      return button !== undefined;
    },
    label,
    calmly,
  );
  await act();
  await hasPressed;
}

/**
 * What turns while something runs costs a seventh of a core, for as long as a test waits for that. So in
 * our windows it turns once. All other animations stay.
 */
function endRepeatedAnimations(): void {
  // The previewed apps have animations of their own.
  if (location.hostname !== "morvint-studio.localhost") return;
  const sheet = new CSSStyleSheet();
  sheet.replaceSync("*, ::before, ::after { animation-iteration-count: 1 !important }");
  document.adoptedStyleSheets.push(sheet);
}

/**
 * Runs one application for all tests of a file, in production mode unless the options say
 * otherwise. A failed test leaves the log and pictures of the windows in `test-results/`.
 */
export function startJourney(options: () => StudioOptions = () => ({})): {
  readonly studio: Studio;
} {
  let studio: Studio | undefined;
  beforeAll(async () => {
    const { browserFlags = [], ...others } = options();
    studio = await Studio.start({
      ...others,
      browserFlags: [...testBrowserFlags, ...browserFlags],
      pageScript: endRepeatedAnimations,
    });
  });
  afterEach(async ({ task }) => {
    if (!studio || task.result?.state !== "fail") return;
    const folder = await studio.saveEvidence(task.name);
    console.error(`${studio.log().split("\n").slice(-30).join("\n")}\nMore in ${folder}`);
  });
  afterAll(() => studio?.stop());
  return {
    get studio() {
      if (!studio) throw new Error("The application starts before the first test.");
      return studio;
    },
  };
}
