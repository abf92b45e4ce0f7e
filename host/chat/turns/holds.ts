import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Counts the holds on each id, and tells waiters when the last one is released. */
class CountedHolds {
  readonly #held = new Map<number, { count: number; waiters: Set<() => void> }>();

  /** Returns the function that releases the hold; only its first call counts. */
  take(id: number): () => void {
    const entry = this.#held.get(id) ?? { count: 0, waiters: new Set() };
    this.#held.set(id, entry);
    entry.count += 1;
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      if (--entry.count > 0) return;
      this.#held.delete(id);
      for (const wake of entry.waiters) wake();
    };
  }

  isHeld(id: number): boolean {
    return this.#held.has(id);
  }

  /** Resolves when the current holds are gone or the signal aborts. A new hold may follow at once. */
  async whenReleased(id: number, signal?: AbortSignal): Promise<void> {
    const waiters = this.#held.get(id)?.waiters;
    if (!waiters || signal?.aborted) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const wake = () => resolve();
    waiters.add(wake);
    signal?.addEventListener("abort", wake);
    await promise;
    waiters.delete(wake);
    signal?.removeEventListener("abort", wake);
  }
}

const appStreamStarts = new CountedHolds();
const chatStreamStarts = new CountedHolds();
const unavailableApps = new CountedHolds();
const unavailableChats = new CountedHolds();

// Each hold lasts until the returned function is called.

/** New turns of the app's chats wait. */
export const holdAppStreamStarts = (appId: number) => appStreamStarts.take(appId);
/** New turns of the chat wait. */
export const holdChatStreamStarts = (chatId: number) => chatStreamStarts.take(chatId);
/** New chats of the app are refused. */
export const holdAppUnavailable = (appId: number) => unavailableApps.take(appId);
/** New work on the chat is refused, and its queue stands still. */
export const holdChatUnavailable = (chatId: number) => unavailableChats.take(chatId);

/** Resolves when neither the chat nor its app is held, or when the signal aborts. */
export async function waitForStreamStartHolds(
  { chatId, appId }: { chatId: number; appId: number },
  signal: AbortSignal,
): Promise<void> {
  while (!signal.aborted) {
    if (chatStreamStarts.isHeld(chatId)) await chatStreamStarts.whenReleased(chatId, signal);
    else if (appStreamStarts.isHeld(appId)) await appStreamStarts.whenReleased(appId, signal);
    else return;
  }
}

export const isChatAvailable = (chatId: number) => !unavailableChats.isHeld(chatId);
export const whenChatAvailable = (chatId: number) => unavailableChats.whenReleased(chatId);

export function assertChatAvailable(
  chatId: number,
  kind: ErrorKind = ErrorKind.Precondition,
): void {
  if (!isChatAvailable(chatId))
    throw new VelkrinStudioError("Chat is temporarily unavailable", kind);
}

export function assertAppAvailable(appId: number): void {
  if (unavailableApps.isHeld(appId))
    throw new VelkrinStudioError("App is temporarily unavailable", ErrorKind.Precondition);
}
