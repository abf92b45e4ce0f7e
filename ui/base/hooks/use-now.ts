import { useSyncExternalStore } from "react";

const minuteMs = 60_000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** The beginning of the current minute. A view that uses it is rendered again with every new one. */
export function useNow(): number {
  return useSyncExternalStore(followMinutes, currentMinute) * minuteMs;
}

/** One timer for all: a long list holds many ages. */
function followMinutes(listener: () => void): () => void {
  if (listeners.size === 0)
    timer = setInterval(() => {
      for (const onMinute of listeners) onMinute();
    }, minuteMs);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}

const currentMinute = (): number => Math.floor(Date.now() / minuteMs);
