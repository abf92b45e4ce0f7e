import { formatDistanceStrict } from "date-fns";
import { useNow } from "#ui/base/hooks/use-now.ts";

const minuteMs = 60_000;

/** How long ago something was, such as "2 hours ago". It grows while it stands on the screen. */
export function Age({ of: date }: { of: Date }) {
  return ageText(date, useNow());
}

export function ageText(date: Date, now: number): string {
  if (now - Number(date) < minuteMs) return "moments ago";
  return formatDistanceStrict(date, now, { addSuffix: true, roundingMethod: "floor" });
}
