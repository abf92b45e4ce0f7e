/*
 * Treats the fences of many keys as one, so that they are sealed, committed and ended together.
 * The phase enforces the order seal, commit, release, with abort possible until the commit. Once
 * the fence is over, commit, abort and release return false.
 */
import type { KeyFence } from "./admission-gate.ts";

/** Closes all keys of a machine, by the same steps as the fence of one key. */
export type MachineFence = Omit<KeyFence, "generation">;

/** `onOver` is notified when the machine is open again. */
export function beginMachineFence(
  keys: Iterable<string>,
  fenceKey: (key: string) => KeyFence,
  onOver: () => void,
): MachineFence {
  const fences: KeyFence[] = [];
  try {
    for (const key of keys) fences.push(fenceKey(key));
  } catch (error) {
    // One refused key undoes the fences begun so far, the latest first, so no key stays closed.
    for (const fence of fences.toReversed()) fence.abort();
    throw error;
  }

  let phase: "draining" | "sealed" | "committed" | "over" = "draining";
  const end = (endKey: (fence: KeyFence) => void): boolean => {
    for (const fence of fences) endKey(fence);
    phase = "over";
    // The phase is already "over", so a call of abort or release from here returns false and
    // doesn't end the keys twice.
    onOver();
    return true;
  };
  return {
    seal: async () => {
      await Promise.all(fences.map((fence) => fence.seal()));
      // An abort may have come while the seals were awaited, and the phase must then stay "over".
      if (phase === "draining") phase = "sealed";
    },
    commit: () => {
      if (phase === "over") return false;
      if (phase !== "sealed") throw new Error("A machine fence must be sealed before commit");
      if (!fences.every((fence) => fence.commit())) return false;
      phase = "committed";
      return true;
    },
    abort: () => {
      if (phase === "committed") throw new Error("A committed machine fence cannot abort");
      return phase !== "over" && end((fence) => fence.abort());
    },
    release: () => {
      if (phase === "over") return false;
      if (phase !== "committed") throw new Error("Only a committed machine fence can be released");
      return end((fence) => fence.release());
    },
  };
}
