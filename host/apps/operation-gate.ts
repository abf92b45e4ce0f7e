import { preconditionError } from "#bridge/shared/errors.ts";

/** Decides whether `BackgroundWork` takes new work on an app, and knows what is running. */
export class AppOperationGate {
  readonly #fences = new Set<{ appId: number | "all" }>();
  readonly #running = new Map<Promise<void>, number>();

  /** Refuses operations until the returned function is called. */
  fence(appId: number | "all"): () => void {
    const fence = { appId };
    this.#fences.add(fence);
    return () => void this.#fences.delete(fence);
  }

  isFenced(appId: number): boolean {
    return [...this.#fences].some((fence) => fence.appId === appId || fence.appId === "all");
  }

  assertAcceptingOperations(appId: number): void {
    if (this.isFenced(appId)) throw preconditionError("The app is being deleted");
  }

  track(appId: number, work: Promise<void>): Promise<void> {
    const tracked = work.finally(() => this.#running.delete(tracked));
    this.#running.set(tracked, appId);
    return tracked;
  }

  /** Waits for the app's running work, and for the work that follows from it. */
  async settle(appId: number): Promise<void> {
    const running = [...this.#running].filter(([, owner]) => owner === appId);
    if (running.length === 0) return;
    await Promise.allSettled(running.map(([work]) => work));
    await this.settle(appId);
  }
}
