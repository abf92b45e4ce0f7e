import type { ActorDisposalCause } from "./definition.ts";
import type { LocalActor } from "./local-actor.ts";

/**
 * Holds the place of an actor while it is being built. Its disposal may be asked for by then, by
 * the very code that builds it.
 */
export class Construction {
  readonly #end = Promise.withResolvers<void>();
  /** Never fails. */
  readonly ended = this.#end.promise;
  #disposal: { cause: ActorDisposalCause; gone: PromiseWithResolvers<void> } | null = null;

  isDisposing(): boolean {
    return this.#disposal !== null;
  }

  dispose(cause: ActorDisposalCause): Promise<void> {
    this.#disposal ??= { cause, gone: Promise.withResolvers() };
    return this.#disposal.gone.promise;
  }

  fail(error: unknown): void {
    this.#disposal?.gone.reject(error);
    this.#end.resolve();
  }

  /** Disposes the actor again if nobody may have it. */
  finish(actor: LocalActor, isAllowed: boolean): void {
    const cause = this.#disposal?.cause ?? (isAllowed ? null : "explicit");
    if (!cause) {
      this.#end.resolve();
      return;
    }
    const gone = actor.dispose(cause);
    this.#disposal?.gone.resolve(gone);
    this.#end.resolve(gone.catch(() => {}));
  }
}
