import type { EntityRef } from "./window-sessions.ts";

/** Drops what was kept for one app or chat. */
export type EntityDisposer = (id: number) => void;

/** Whoever keeps state for an app or a chat registers here how to drop it after a deletion. */
export class EntityDisposalRegistry {
  // A disposer registered twice runs once, and stays until both registrations have ended.
  readonly #disposers: Record<EntityRef["kind"], Map<EntityDisposer, number>> = {
    app: new Map(),
    chat: new Map(),
  };

  /** The returned function ends the registration. */
  onAppDeleted(disposer: EntityDisposer): () => void {
    return this.#register("app", disposer);
  }

  /** The returned function ends the registration. */
  onChatDeleted(disposer: EntityDisposer): () => void {
    return this.#register("chat", disposer);
  }

  /** Runs every disposer, and throws what failed at the end. */
  disposeForApp(id: number): void {
    this.#dispose("app", id);
  }

  /** Runs every disposer, and throws what failed at the end. */
  disposeForChat(id: number): void {
    this.#dispose("chat", id);
  }

  #register(kind: EntityRef["kind"], disposer: EntityDisposer): () => void {
    const disposers = this.#disposers[kind];
    disposers.set(disposer, (disposers.get(disposer) ?? 0) + 1);
    let registered = true;
    return () => {
      if (!registered) return;
      registered = false;
      const left = (disposers.get(disposer) ?? 0) - 1;
      if (left > 0) disposers.set(disposer, left);
      else disposers.delete(disposer);
    };
  }

  #dispose(kind: EntityRef["kind"], id: number): void {
    const errors: unknown[] = [];
    for (const disposer of this.#disposers[kind].keys()) {
      try {
        disposer(id);
      } catch (error) {
        errors.push(error);
      }
    }
    if (errors.length > 0) throw new AggregateError(errors, `Failed to dispose entity ${id}`);
  }
}
