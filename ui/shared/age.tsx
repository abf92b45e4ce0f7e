import { formatDistanceStrict, startOfMinute } from "date-fns";
import { useNow } from "#ui/base/hooks/use-now.ts";

/** How long ago something was, such as "2 hours ago". It grows while it stands on the screen. */
export function Age({ of: date }: { of: Date }) {
  return ageText(date, useNow());
}

/** `now` is the beginning of a minute; seconds don't count. */
export function ageText(date: Date, now: number): string {
  const minute = startOfMinute(date);
  if (Number(minute) >= now) return "moments ago";
  return formatDistanceStrict(minute, now, { addSuffix: true, roundingMethod: "floor" });
}
