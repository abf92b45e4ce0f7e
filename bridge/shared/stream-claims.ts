import { type InvocationRef, invocationEntityKey, isSameInvocationRef } from "./invocation-ref.ts";

export type StreamClaim<Value> =
  /** The event belongs to the operation that holds the key now. */
  | { kind: "claimed"; ref: InvocationRef; value: Value }
  /** The event belongs to another operation, one that was replaced. */
  | { kind: "stale"; expected: InvocationRef }
  /** No operation holds the key. */
  | { kind: "unsolicited" };

/** Finds the operation that an event belongs to; an entity has one operation of a kind at a time. */
export class StreamClaimRegistry<Value> {
  readonly #entries = new Map<string, { ref: InvocationRef; value: Value }>();

  /** Makes `ref` the holder of its key; returns the value of the holder that it replaces. */
  register(ref: InvocationRef, value: Value): Value | undefined {
    const key = keyOf(ref);
    const replaced = this.#entries.get(key)?.value;
    this.#entries.set(key, { ref, value });
    return replaced;
  }

  claim(ref: InvocationRef): StreamClaim<Value> {
    const entry = this.#entries.get(keyOf(ref));
    if (!entry) return { kind: "unsolicited" };
    if (!isSameInvocationRef(entry.ref, ref)) return { kind: "stale", expected: entry.ref };
    return { kind: "claimed", ...entry };
  }

  /** Claims for whichever operation holds the key; the caller states why that is safe. */
  claimStructurally(
    kind: string,
    entityKey: string | number,
    { structuralSafety }: { structuralSafety: string },
  ): Exclude<StreamClaim<Value>, { kind: "stale" }> {
    if (structuralSafety.trim() === "")
      throw new Error("A structural-safety explanation is required");
    const entry = this.#entries.get(invocationEntityKey(kind, entityKey));
    return entry ? { kind: "claimed", ...entry } : { kind: "unsolicited" };
  }

  /** Ends the operation if it still holds its key; returns whether it did. */
  delete(ref: InvocationRef): boolean {
    return this.claim(ref).kind === "claimed" && this.#entries.delete(keyOf(ref));
  }
}

function keyOf({ kind, entityKey }: InvocationRef): string {
  return invocationEntityKey(kind, entityKey);
}
