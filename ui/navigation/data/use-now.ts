import { useSyncExternalStore } from "react";

const minuteMs = 60_000;

/** The beginning of the current minute; a view that uses it is drawn again with every new one. */
export function useNow(): number {
  return useSyncExternalStore(followMinutes, currentMinute) * minuteMs;
}

function followMinutes(onChange: () => void): () => void {
  const timer = setInterval(onChange, minuteMs);
  return () => clearInterval(timer);
}

const currentMinute = (): number => Math.floor(Date.now() / minuteMs);
