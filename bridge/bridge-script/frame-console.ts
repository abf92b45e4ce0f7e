/// <reference lib="dom" />

const mostLinesPerSecond = 2_000;

/** Without `assert`, which mostly prints nothing. Some others return what a page needs. */
const printing = [
  ...(["count", "debug", "dir", "dirxml", "error", "group", "groupCollapsed"] as const),
  ...(["info", "log", "table", "timeEnd", "timeLog", "trace", "warn"] as const),
];

/**
 * The browser keeps each line that a page logs until it has seen to it, and so long the window gets no clicks. A
 * loop without end would fill the memory of the whole machine, while the user can't even refresh the page.
 */
export function limitLoggedLines(): void {
  let second = 0;
  let lines = 0;
  for (const level of printing) {
    const log = console[level].bind(console) as (...args: unknown[]) => void;
    console[level] = (...args: unknown[]) => {
      const now = Math.floor(performance.now() / 1000);
      if (now !== second) [second, lines] = [now, 0];
      if (++lines <= mostLinesPerSecond) log(...args);
    };
  }
}
