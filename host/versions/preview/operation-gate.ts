import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Decides whether an app takes version operations, and knows those that are running. */
export class VersionOperationGate {
  readonly #fences = new Set<{ appId: number | "all" }>();
  readonly #running = new Map<Promise<void>, number>();
  /** The apps whose checkpoint is being compared with their repository. */
  readonly reconciling = new Set<number>();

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
    if (this.isFenced(appId))
      throw new VelkrinStudioError("The app is being deleted", ErrorKind.Precondition);
  }

  assertReadyForIntent(appId: number): void {
    this.assertAcceptingOperations(appId);
    if (!this.reconciling.has(appId)) return;
    const message = "Version preview is reconciling after restart";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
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
