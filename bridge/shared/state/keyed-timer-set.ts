/*
 * Keeps at most one running timer per name, each held twice: as a lease that says which timer is
 * current, and as a clean-up in the scope that deletes the lease and cancels the clock's handle.
 * Replacing, removing and disposing all go through the scope, so both go together.
 */
import type { Clock } from "./clock.ts";
import { TaskScope } from "./task-scope.ts";

interface Lease<Token> {
  token: Token;
  handle: unknown;
}

/** Named timers that turn into events; a replaced or removed timer never fires. */
export class KeyedTimerSet<Event, Token = unknown> {
  readonly #leases = new Map<string, Lease<Token>>();
  readonly #clock: Clock;
  readonly #scope: TaskScope;
  #disposed = false;

  constructor(clock: Clock, scope = new TaskScope()) {
    this.#clock = clock;
    this.#scope = scope;
  }

  replace(
    name: string,
    token: Token,
    delayMs: number,
    createEvent: (token: Token) => Event,
    emit: (event: Event) => void,
  ): void {
    this.remove(name);
    if (this.#disposed) return;
    const lease: Lease<Token> = { token, handle: undefined };
    lease.handle = this.#clock.schedule(() => {
      // Compares the lease and not the token, so a stale callback is stopped even if its successor
      // has the same token.
      if (this.#leases.get(name) !== lease) return;
      // Removed before emitting, so the event's receiver can start a timer of the same name
      // without losing it here.
      this.remove(name);
      emit(createEvent(token));
    }, delayMs);
    this.#leases.set(name, lease);
    this.#scope.replace(name, () => {
      if (this.#leases.get(name) === lease) this.#leases.delete(name);
      this.#clock.cancel(lease.handle);
    });
  }

  remove(name: string): void {
    this.#scope.remove(name);
  }

  /**
   * The rest tuple tells has(name), which accepts any token, from has(name, undefined), which
   * compares it.
   */
  has(name: string, ...token: [Token?]): boolean {
    const lease = this.#leases.get(name);
    return lease !== undefined && (token.length === 0 || lease.token === token[0]);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#scope.dispose();
  }
}
