import { useSyncExternalStore } from "react";

const minuteMs = 60_000;
const tickMs = 2000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** What `select` makes of the time. The view is rendered again only when that has changed. */
export function useTime<T extends string | number>(select: (now: number) => T): T {
  return useSyncExternalStore(followTime, () => select(Date.now()));
}

/** The time at which this minute began, for what need not be more exact. */
export function useNow(): number {
  return useTime((now) => now - (now % minuteMs));
}

/** One timer for all: a long list holds many ages. */
function followTime(listener: () => void): () => void {
  if (listeners.size === 0)
    timer = setInterval(() => {
      for (const onTick of listeners) onTick();
    }, tickMs);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}
