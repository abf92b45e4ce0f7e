/*
 * Fills the planner with 2,000 cards and drags seven of them, one after another, from the backlog
 * to another column. For each drag it takes the time until the card has left the backlog and the
 * longest stretch in which the page could not run a timer. The cards go straight into the database
 * of the running studio, so the page is reloaded before the first drag. The medians of the seven
 * drags are reported.
 */
import Sqlite from "better-sqlite3";
import type { Page } from "@playwright/test";
import { getDatabasePath } from "#host/core/database/location.ts";
import { Studio } from "../e2e/studio.ts";
import { type Figure, median, timed } from "./measure.ts";

const cardCount = 2000;
const moves = 7;

/** Dragging one card on a full board, until the board shows the move. */
export async function benchmarkPlanner(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    // The studio has to be up before the board is filled, since the insert needs its table.
    await studio.window();
    fillBoard(getDatabasePath(studio.userData));
    const page = await studio.open("/planner");
    await page.reload();
    const backlog = page.getByRole("region", { name: "Backlog" });
    const target = page.getByRole("region", { name: "In progress" });
    const longestTasks: number[] = [];
    const durations: number[] = [];
    // Counts on the new cards having the ids 1 to 2,000 in order. The first 700 are in the
    // backlog, so cards 1 to 7 are found there.
    for (let id = 1; id <= moves; id++) {
      const card = backlog.getByTestId(`planner-task-${id}`);
      await card.waitFor();
      const longestTask = await watchTasks(page);
      const move = async () => {
        await card.dragTo(target);
        // The locator looks inside the backlog alone, so the card counts as detached once it has
        // left that column, though it is shown in another.
        await card.waitFor({ state: "detached" });
      };
      durations.push(await timed(move));
      longestTasks.push(await longestTask());
    }
    return [
      {
        what: "longest task while one of 2,000 cards moves",
        ours: median(longestTasks),
        unit: "ms",
        aim: 50,
      },
      { what: "drag until the board shows it", ours: median(durations), unit: "ms" },
    ];
  } finally {
    await studio.stop();
  }
}

function fillBoard(databasePath: string): void {
  const database = new Sqlite(databasePath);
  database.exec(`
    with recursive n(i) as (select 1 union all select i + 1 from n where i < ${cardCount})
    insert into planner_tasks (title, description, status, position)
    select 'Card ' || i, 'What is to be done for card ' || i,
      case when i <= 700 then 'backlog' when i <= 1400 then 'todo' else 'done' end, i from n`);
  database.close();
}

/** The longest gap between the ticks of a fast timer in the page. */
async function watchTasks(page: Page): Promise<() => Promise<number>> {
  // The handle keeps the state and the timer in the page, where the reader below finds them again.
  const watch = await page.evaluateHandle(() => {
    const state = { longest: 0, last: performance.now() };
    const timer = setInterval(() => {
      const now = performance.now();
      // Ticks at 10, 14 and 80 ms give 66. An idle page still shows a few milliseconds, as
      // browsers slow down such fast timers.
      state.longest = Math.max(state.longest, now - state.last);
      state.last = now;
    }, 1);
    return { state, timer };
  });
  return () =>
    watch.evaluate(({ state, timer }) => {
      // Otherwise the timers of earlier drags would go on ticking during the later ones.
      clearInterval(timer);
      return state.longest;
    });
}
