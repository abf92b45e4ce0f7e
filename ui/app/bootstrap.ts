import type { WindowBootstrap } from "#bridge/contracts/window-infrastructure.ts";
import { type Clock, defaultClock } from "#bridge/shared/state/clock.ts";

const firstDelayMs = 100;
const longestDelayMs = 5000;

/**
 * Asks the host for this window's session until it answers, less and less often. The returned
 * function gives up.
 */
export function bootstrapWindow(
  request: () => Promise<WindowBootstrap>,
  onAnswer: (answer: WindowBootstrap) => void,
  clock: Clock = defaultClock,
): () => void {
  let isCancelled = false;
  let timer: unknown;
  let delayMs = firstDelayMs;

  const attempt = () =>
    void request().then(
      (answer) => {
        if (!isCancelled) onAnswer(answer);
      },
      (error: unknown) => {
        if (isCancelled) return;
        console.error("Failed to initialize window session", error);
        timer = clock.schedule(attempt, delayMs);
        delayMs = Math.min(delayMs * 2, longestDelayMs);
      },
    );
  attempt();

  return () => {
    isCancelled = true;
    clock.cancel(timer);
  };
}
