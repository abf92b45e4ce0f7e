import type { Page } from "@playwright/test";

/** One line of the report: ours beside what nobody can beat. */
export interface Figure {
  what: string;
  ours: number;
  bare?: number;
  unit: string;
  /** How many times the bare figure ours may take; without a bare one, the figure itself. */
  aim?: number;
}

export function median(values: readonly number[]): number {
  return quantile(values, 0.5);
}

export function quantile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export async function timed(work: () => unknown): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

export function printFigures(figures: readonly Figure[]): void {
  for (const { what, ours, bare, unit, aim } of figures) {
    const times = bare === undefined ? "" : `${(ours / bare).toFixed(2)}x`;
    const most = bare === undefined ? `${aim} ${unit}` : `${aim}x`;
    const isMet = aim !== undefined && ours / (bare ?? 1) < aim;
    const goal = aim === undefined ? "" : `(aim: under ${most})${isMet ? "" : "  MISSED"}`;
    const beside = bare === undefined ? "" : `${round(bare)} ${unit}`;
    console.log(
      [what.padEnd(58), `${round(ours)} ${unit}`.padStart(12), beside.padStart(12), times, goal]
        .join("  ")
        .trimEnd(),
    );
  }
}

function round(value: number): string {
  return value < 10 ? value.toFixed(2) : value.toFixed(0);
}

/** How long a request of a window would have to wait for the host at worst. */
export async function longestWait(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const check = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const timer = setInterval(check, 1);
  await work();
  check();
  clearInterval(timer);
  return longest;
}

/** The medians of seven runs of each. */
export async function compare(
  what: string,
  work: () => unknown,
  bareWork: () => unknown,
): Promise<Figure> {
  const ours: number[] = [];
  const bare: number[] = [];
  // In turns: what else the machine does concerns both alike.
  for (let n = 0; n < 7; n++) {
    ours.push(await timed(work));
    bare.push(await timed(bareWork));
  }
  return { what, ours: median(ours), bare: median(bare), unit: "ms" };
}

/** Returns a reader of the page's script time in ms. It is the processor's, so other programs don't count. */
export async function startScriptClock(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "ScriptDuration")?.value ?? 0) * 1000;
  };
}

/** Returns a function that repeats a step, with a frame after each, for its mean script time. */
export async function startStepClock(page: Page, rounds: number) {
  const scriptTime = await startScriptClock(page);
  return async (step: (count: number) => Promise<unknown>): Promise<number> => {
    const before = await scriptTime();
    for (let count = 1; count <= rounds; count++) {
      await step(count);
      await page.evaluate(
        () => new Promise((done) => requestAnimationFrame(() => setTimeout(done))),
      );
    }
    return ((await scriptTime()) - before) / rounds;
  };
}

/** Returns a reader of the page's longest task since now, in ms; 0 while none took over 50. */
export async function watchLongTasks(page: Page): Promise<() => Promise<number>> {
  const durations = await page.evaluateHandle(() => {
    const seen: number[] = [];
    new PerformanceObserver((list) => {
      seen.push(...list.getEntries().map(({ duration }) => duration));
    }).observe({ type: "longtask" });
    return seen;
  });
  return async () => Math.max(0, ...(await durations.jsonValue()));
}
