/*
 * Holds at most `capacity` references in a map under their string keys, so that equal references
 * count as one; the map's insertion order tells which is oldest.
 */
import { type InvocationRef, invocationRefKey } from "./invocation-ref.ts";

/** A set of references that forgets the oldest ones. */
export class InvocationRefLru {
  readonly #capacity: number;
  readonly #refs = new Map<string, InvocationRef>();

  constructor(capacity: number) {
    if (!Number.isInteger(capacity) || capacity <= 0)
      throw new Error("Invocation ref capacity must be a positive integer");
    this.#capacity = capacity;
  }

  get size(): number {
    return this.#refs.size;
  }

  add(ref: InvocationRef): void {
    const key = invocationRefKey(ref);
    // Setting a present key would leave it at its old place. With capacity 2, adding a, b, a, c
    // thus drops b.
    this.#refs.delete(key);
    this.#refs.set(key, ref);
    const [oldest] = this.#refs.keys();
    if (this.#refs.size > this.#capacity && oldest !== undefined) this.#refs.delete(oldest);
  }

  has(ref: InvocationRef): boolean {
    return this.#refs.has(invocationRefKey(ref));
  }

  delete(ref: InvocationRef): boolean {
    return this.#refs.delete(invocationRefKey(ref));
  }
}
