import { expect as expectPage } from "@playwright/test";
import { afterAll, afterEach, beforeAll } from "vitest";
import { testBrowserFlags } from "#testing/browser-flags.ts";
import { patienceMs, Studio, type StudioOptions } from "./studio.ts";

/** Waits for what a page shows. */
export const see = expectPage.configure({ timeout: patienceMs });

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
