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

  const attempt = async () => {
    try {
      const answer = await request();
      if (!isCancelled) onAnswer(answer);
    } catch (error) {
      if (isCancelled) return;
      console.error("Failed to initialize window session", error);
      timer = clock.schedule(() => void attempt(), delayMs);
      delayMs = Math.min(delayMs * 2, longestDelayMs);
    }
  };
  void attempt();

  return () => {
    isCancelled = true;
    clock.cancel(timer);
  };
}

/** Where a window that was opened for a chat or an app begins. */
export function initialNavigationTarget({
  initialEntity: entity,
  initialChatAppId: appId,
}: Pick<WindowBootstrap, "initialEntity" | "initialChatAppId">) {
  if (!entity) return null;
  return entity.kind === "chat"
    ? ({ to: "/chat", search: { id: entity.id, appId } } as const)
    : ({ to: "/app-details", search: { appId: entity.id } } as const);
}
