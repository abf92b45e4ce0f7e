/*
 * Starts the built program and a bare browser in turn, on a display of their own, and compares the
 * medians of their first and largest paints. `timeToPaint` handles one start: it launches the
 * program, leaves it alone for a while, then attaches to its browser and reads paints that have
 * already happened. Both programs keep their profiles in one temporary home throughout, so the
 * counted runs are starts with existing data.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { connectToBrowser, forgetBrowser } from "../e2e/studio.ts";
import { findBrowser } from "../host/desktop/browser-path.ts";
import { startTestDisplay } from "../host/desktop/test-support/test-display.ts";
import { type Figure, median } from "./measure.ts";

const runs = 7;
/**
 * Paints that come later than this are still found, but then with a debugger attached.
 */
const undisturbedMs = 2_500;
const host = join(import.meta.dirname, "..", "dist", "host", "main.js");
const emptyPage = "data:text/html,<title>Empty</title><h1>Empty</h1>";

/** From the start of the program to the window's frame, and to what it is opened for. */
export async function benchmarkStart(): Promise<Figure[]> {
  const display = await startTestDisplay();
  const home = mkdtempSync(join(tmpdir(), "morvint-bench-"));
  const env = {
    ...process.env,
    DISPLAY: display.name,
    HOME: home,
    XDG_CONFIG_HOME: join(home, ".config"),
    E2E_TEST_BUILD: "true",
    // As `npm start` sets it.
    NODE_COMPILE_CACHE: join(home, "compile-cache"),
  };
  const browser = findBrowser()?.path ?? "chromium";
  const bareProfile = join(home, "bare");
  const ours: Paints[] = [];
  const bare: Paints[] = [];
  // Eight rounds for seven results, as the round with number 0 is not counted. Taking turns
  // spreads a slow spell of the machine over both programs.
  for (let run = 0; run <= runs; run++) {
    // `timeToPaint` reaches the browser through its profile, so this has to be the folder that the
    // program itself uses below the home given in `env`.
    const oursNow = await timeToPaint(process.execPath, [host], env, {
      profile: join(home, ".config", "morvint-studio-test", "browser"),
      isShown: (page) => page.url().startsWith("http://morvint-studio.localhost/"),
    });
    // Port 0 lets the browser choose a free debugging port. As root, Chromium does not start with
    // its sandbox, hence the extra flag.
    const bareNow = await timeToPaint(
      browser,
      [
        `--user-data-dir=${bareProfile}`,
        "--remote-debugging-port=0",
        "--no-first-run",
        "--disable-background-networking",
        ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
        `--app=${emptyPage}`,
      ],
      env,
      { profile: bareProfile, isShown: (page) => page.url() === emptyPage },
    );
    // The first run makes the profile and the database.
    if (run > 0) {
      ours.push(oursNow);
      bare.push(bareNow);
    }
  }
  await display.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  const compare = (paint: keyof Paints) => ({
    ours: median(ours.map((run) => run[paint])),
    bare: median(bare.map((run) => run[paint])),
    unit: "ms",
  });
  return [
    {
      what: "start to first painted window | browser with an empty page",
      ...compare("first"),
      aim: 1.5,
    },
    { what: "start to its largest paint, which shows the page | same", ...compare("largest") },
  ];
}

/**
 * In milliseconds: since the epoch when read from the page, and since the start of the program
 * once `timeToPaint` has subtracted that.
 */
interface Paints {
  first: number;
  largest: number;
}

async function timeToPaint(
  program: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  window: { profile: string; isShown(page: Page): boolean },
): Promise<Paints> {
  forgetBrowser(window.profile);
  // Wall-clock time, because it is compared with times from another process. If this is 1000 and
  // the page reports 1500, the paint took 500 ms.
  const started = Date.now();
  const child = spawn(program, args, { env, stdio: "ignore" });
  // Listens from the beginning, since an exit that happens during the wait would not be announced
  // again.
  const exited = new Promise((resolve) => child.on("exit", resolve));
  // A debugger that is attached slows a page's start. The page's own clock can be read afterwards.
  await wait(undisturbedMs);
  const browser = await connectToBrowser(window.profile);
  const paints = await readPaints(
    () => browser.contexts().flatMap((context) => context.pages()),
    window.isShown,
  );
  child.kill("SIGTERM");
  // The next run uses the same profile, so this one has to be over first.
  await exited;
  return { first: paints.first - started, largest: paints.largest - started };
}

/** When the page showed something, by its own clock. */
async function readPaints(pages: () => Page[], isShown: (page: Page) => boolean): Promise<Paints> {
  // Tries until the page exists and answers; there is no time limit. The pages are listed afresh
  // each time, and an evaluation that fails, for example because the page navigates, counts as not
  // yet ready.
  for (;;) {
    const page = pages().find(isShown);
    const paints = await page?.evaluate(waitForPaints).catch(() => null);
    if (paints) return paints;
    await wait(10);
  }
}

/** Runs in the page. */
async function waitForPaints(): Promise<Paints> {
  // This runs in the page, so it can use nothing from the module around it. `buffered` delivers
  // the entries from before the observer existed, without which the early paints would be missed.
  const timeOf = (type: string, name: string) =>
    new Promise<number>((resolve) => {
      new PerformanceObserver((list) => {
        // The browser reports a new entry each time a larger paint occurs, so the last one is the
        // largest so far.
        const entry = list.getEntriesByName(name).at(-1);
        // `startTime` counts from the page's own origin; adding `timeOrigin` makes it comparable
        // with `Date.now()`.
        if (entry) resolve(performance.timeOrigin + entry.startTime);
      }).observe({ type, buffered: true });
    });
  return {
    first: await timeOf("paint", "first-contentful-paint"),
    largest: await timeOf("largest-contentful-paint", ""),
  };
}
