import { windowRegistry } from "#bridge/host/window-registry.ts";

/** The windows that show the version history of each app. A window that closes holds nothing. */
export class VersionPreviewWindowInterests {
  /** Windows by the ids of their pages. */
  readonly #holders = new Map<number, Set<number>>();

  /** Returns whether the window did not hold the app before. */
  acquire(appId: number, windowId: number): boolean {
    const holders = this.#holdersOf(appId);
    if (holders.has(windowId)) return false;
    this.#holders.set(appId, holders.add(windowId));
    return true;
  }

  /** Succeeds unless another window holds the app; after a reload, this one may still hold it. */
  acquireIfUnowned(appId: number, windowId: number): boolean {
    return (
      this.isLastOwner(appId, windowId) ||
      (this.#holdersOf(appId).size === 0 && this.acquire(appId, windowId))
    );
  }

  isLastOwner(appId: number, windowId: number): boolean {
    const holders = this.#holdersOf(appId);
    return holders.size === 1 && holders.has(windowId);
  }

  release(appId: number, windowId: number): void {
    this.#holders.get(appId)?.delete(windowId);
  }

  clear(appId: number | "all"): void {
    if (appId === "all") this.#holders.clear();
    else this.#holders.delete(appId);
  }

  #holdersOf(appId: number): Set<number> {
    const holders = [...(this.#holders.get(appId) ?? [])];
    return new Set(holders.filter((id) => windowRegistry.sessionForWebContents(id) !== undefined));
  }
}
