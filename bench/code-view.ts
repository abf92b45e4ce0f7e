/*
 * Measures the file tree of the Code view with 50,000 files, and whether the first screen already
 * loads the code editor. The scripts are counted before the view opens, as it may load the editor
 * itself. Then the same open tree is folded, unfolded and scrolled, while one watcher notes the
 * longest task of both.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { Studio } from "../e2e/studio.ts";
import { type Figure, startStepClock, watchLongTasks } from "./measure.ts";

/**
 * 40 folders with 1,250 files each make the 50,000 of the figures' names.
 */
const folders = 40;
const filesInEach = 1_250;
const rounds = 20;

/** The tree of 50,000 files, all of them unfolded, and what the first screen loads. */
export async function benchmarkCodeView(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    const app = await studio.seedApp("Archive");
    const monacoAtStart = await countMonacoScripts(await studio.window());
    for (let folder = 0; folder < folders; folder++) {
      const path = join(app.folder, "archive", `year-${folder}`);
      mkdirSync(path, { recursive: true });
      for (let file = 0; file < filesInEach; file++) writeFileSync(join(path, `${file}.md`), "");
    }
    const page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
    await page.getByRole("button", { name: "Code", exact: true }).click();
    const top = page.locator('[data-path="archive"]');
    // A tree of this size may take long to appear, so the wait may last three minutes.
    await top.waitFor({ timeout: 180_000 });

    // Both watchers start once the tree is there, so that its loading does not count.
    const longestTask = await watchLongTasks(page);
    const timeOfEach = await startStepClock(page, rounds);
    // Each click reverses the one before, so folding and unfolding take turns. A dispatched event
    // skips Playwright's own checks and scrolling before a click.
    const unfolding = await timeOfEach(() => top.dispatchEvent("click"));
    const scroller = page.getByRole("tree").locator("[data-virtuoso-scroller]");
    // Round 5 of 20, for example, jumps to a quarter of the list's height.
    const scrolling = await timeOfEach((round) =>
      scroller.evaluate(
        (list, share) => list.scrollTo(0, list.scrollHeight * share),
        round / rounds,
      ),
    );
    return [
      { what: "scripts of Monaco on the first screen", ours: monacoAtStart, unit: "", aim: 1 },
      {
        what: "tree of 50,000 files: script to fold or unfold all",
        ours: unfolding,
        unit: "ms",
        aim: 50,
      },
      {
        what: "tree of 50,000 files: script for a jump of the scroll bar",
        ours: scrolling,
        unit: "ms",
        aim: 50,
      },
      {
        what: "tree of 50,000 files: longest task",
        ours: await longestTask(),
        unit: "ms",
        aim: 50,
      },
    ];
  } finally {
    await studio.stop();
  }
}

function countMonacoScripts(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const scripts = performance
      .getEntriesByType("resource")
      .filter(({ name }) => name.endsWith(".js"));
    const sources = await Promise.all(scripts.map(async ({ name }) => (await fetch(name)).text()));
    // Searches the text of the scripts, as the names of bundled files need not tell what they
    // contain.
    return sources.filter((source) => source.includes("MonacoEnvironment")).length;
  });
}
