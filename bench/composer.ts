/*
 * Measures how soon the home screen accepts typing, and what it loads for that. The page is
 * reloaded several times, and a script added before the first reload marks the moment of focus in
 * each load. Script sizes, workers and libraries are then read from the last load.
 */
import type { Page } from "@playwright/test";
import { Studio } from "../e2e/studio.ts";
import { type Figure, median } from "./measure.ts";
import { scriptSize, timeUntil } from "./window.ts";

const loads = 15;

/** The home screen, until its composer takes the first key. */
export async function benchmarkComposer(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    const page = await studio.window();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    // Takes effect from the next load on, so the first start of the app is not among the times.
    await page.addInitScript(noteWhenFocused);
    const ready: number[] = [];
    for (let load = 0; load < loads; load++) {
      await page.reload();
      ready.push(await timeUntil(page, "focused"));
    }
    return [
      {
        what: "first byte of the page to typing at home",
        ours: median(ready),
        unit: "ms",
        aim: 300,
      },
      { what: "scripts that the home screen loads", ours: await scriptSize(page), unit: "kB" },
      {
        what: "workers that it starts, the speech runtime among them",
        ours: page.workers().length,
        unit: "",
        aim: 1,
      },
      ...(await measureEarlyLibraries(page)),
    ];
  } finally {
    await studio.stop();
  }
}

/** A text that each library holds, in whichever file the bundler puts it. */
const loadedOnDemand = {
  "the code editor": "monaco-editor",
  "the terminal emulator": "xterm-helper-textarea",
  "the office editors": "#DIV/0!",
  "highlighter languages": '"scopeName"',
  "the speech runtime": "ort-wasm",
};

/**
 * Fetches each script that the page has loaded and counts those that contain a library's text. A
 * library that waits until it is needed gives 0.
 */
async function measureEarlyLibraries(page: Page): Promise<Figure[]> {
  const scripts = await page.evaluate(() =>
    Promise.all(
      performance
        .getEntriesByType("resource")
        .filter(({ name }) => name.endsWith(".js"))
        .map(async ({ name }) => (await fetch(name)).text()),
    ),
  );
  return Object.entries(loadedOnDemand).map(([library, text]) => ({
    what: `its scripts with ${library}`,
    ours: scripts.filter((script) => script.includes(text)).length,
    unit: "files",
    aim: 1,
  }));
}

/** The editor takes the focus by itself; it is usable once that is painted. */
function noteWhenFocused(): void {
  // Runs inside the page, so it can use nothing from this module. The animation frame comes just
  // before painting and the timeout after it, so the mark falls behind the paint. `focusin` is
  // used because `focus` does not bubble up to the window.
  addEventListener(
    "focusin",
    () => requestAnimationFrame(() => setTimeout(() => performance.mark("focused"))),
    { once: true },
  );
}
