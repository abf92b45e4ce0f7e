import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";

const retryMs = 1_000;

/**
 * Stores the last text of an answer, which stands nowhere else. If that fails, as on a full disk, it throws,
 * and stores the text once that works.
 */
export function storeAtLast(chatId: number, store: () => void): void {
  try {
    store();
  } catch (error) {
    const timer = setInterval(() => {
      try {
        store();
      } catch {
        return;
      }
      clearInterval(timer);
      publishInvalidations([{ family: "chat", chatId }]);
    }, retryMs).unref();
    throw error;
  }
}
