import { formatDistanceStrict } from "date-fns";
import { useSyncExternalStore } from "react";

const minuteMs = 60_000;

/** How long ago something was, such as "2 hours ago". */
export function ageText(date: Date, now: number): string {
  if (now - Number(date) < minuteMs) return "moments ago";
  return formatDistanceStrict(date, now, { addSuffix: true, roundingMethod: "floor" });
}

/** The age of something, which grows while it stands on the screen. */
export function Age({ of: date }: { of: Date }) {
  const minute = useSyncExternalStore(followMinutes, currentMinute);
  return ageText(date, minute * minuteMs);
}

function followMinutes(onChange: () => void): () => void {
  const timer = setInterval(onChange, minuteMs);
  return () => clearInterval(timer);
}

const currentMinute = (): number => Math.floor(Date.now() / minuteMs);
