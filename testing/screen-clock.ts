interface Tester {
  __vitest_browser_runner__: {
    commands: { triggerCommand(...args: unknown[]): Promise<unknown> };
  };
  setTimeout(callback: () => void, ms?: number): number;
  clearTimeout(id?: number): void;
}

/** Shorter waits may bring what a command itself waits for, such as the result of a search. */
const longMs = 1_000;

/**
 * Lets the page's longer waits stand still while the browser carries out a command of the test. On a
 * busy machine a click may return after seconds. By then a toast would be gone, and what was typed
 * would have been saved by itself.
 */
export function stopClockDuringCommands(): void {
  const tester = globalThis as unknown as Tester;
  const { commands } = tester.__vitest_browser_runner__;
  const trigger = commands.triggerCommand.bind(commands);
  let running = 0;
  let startedAt = 0;
  let endedMs = 0;
  const commandMs = () => endedMs + (running ? performance.now() - startedAt : 0);
  commands.triggerCommand = async (...args) => {
    if (running++ === 0) startedAt = performance.now();
    try {
      return await trigger(...args);
    } finally {
      const total = commandMs();
      if (--running === 0) endedMs = total;
    }
  };

  const { setTimeout: start, clearTimeout: stop } = tester;
  /** The timer that each wait has now. */
  const prolonged = new Map<number | undefined, number>();
  tester.setTimeout = (callback, ms = 0, ...args: []) => {
    if (!(ms >= longMs)) return start(callback, ms, ...args);
    let counted = commandMs();
    const end = () => {
      const lost = commandMs() - counted;
      counted += lost;
      if (lost > 1) prolonged.set(id, start(end, Math.max(lost, 50)));
      else {
        prolonged.delete(id);
        callback(...args);
      }
    };
    const id = start(end, ms);
    return id;
  };
  tester.clearTimeout = (id) => {
    stop(prolonged.get(id) ?? id);
    prolonged.delete(id);
  };
}
