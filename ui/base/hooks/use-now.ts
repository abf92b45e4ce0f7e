import { useSyncExternalStore } from "react";

const minuteMs = 60_000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;
let now = Date.now();

/** The time, up to a minute late, and the same in all views, which are rendered again with it. */
export function useNow(): number {
  return useSyncExternalStore(followMinutes, () => now);
}

/** One timer for all: a long list holds many ages. */
function followMinutes(listener: () => void): () => void {
  if (listeners.size === 0) {
    now = Date.now();
    timer = setInterval(() => {
      now = Date.now();
      for (const onMinute of listeners) onMinute();
    }, minuteMs);
  }
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}
