import type { VersionPreviewExit } from "#bridge/contracts/version.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";

/**
 * The window's share of the lease that keeps an app's version preview open in the host. The
 * requests of one app run one after the other.
 */
export class PreviewWindowInterestQueue {
  readonly #lastRequests = new Map<number, Promise<unknown>>();
  readonly #selectionEpochs = new Map<number, number>();

  /** `acquired` is false when this window held the lease already. */
  acquire(appId: number): Promise<{ acquired: boolean }> {
    return this.#enqueue(appId, () => ipcClient.version.acquirePreviewWindowInterest({ appId }));
  }

  /** Takes the lease only when no window holds it. */
  restoreIfOrphaned(appId: number): Promise<{ acquired: boolean }> {
    return this.#enqueue(appId, () => ipcClient.version.restorePreviewWindowInterest({ appId }));
  }

  /** Those that have not been sent yet. */
  dropSelections(appId: number): void {
    this.#selectionEpochs.set(appId, this.selectionEpoch(appId) + 1);
  }

  /** Also drops the selections. */
  release(
    appId: number,
    operationId: string,
    exit: VersionPreviewExit,
  ): Promise<{ cleanupStarted: boolean }> {
    this.dropSelections(appId);
    return this.#enqueue(appId, () =>
      ipcClient.version.releasePreviewWindowInterest({ appId, operationId, exit }),
    );
  }

  selectionEpoch(appId: number): number {
    return this.#selectionEpochs.get(appId) ?? 0;
  }

  isSelectionEpochCurrent(appId: number, epoch: number): boolean {
    return this.selectionEpoch(appId) === epoch;
  }

  #enqueue<Result>(appId: number, request: () => Promise<Result>): Promise<Result> {
    const previous = this.#lastRequests.get(appId) ?? Promise.resolve();
    const result = previous.then(request, request);
    this.#lastRequests.set(appId, result);
    return result;
  }
}
