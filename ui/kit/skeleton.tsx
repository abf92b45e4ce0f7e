import { cn } from "./cn.ts";

/** Keeps the place of what is loading; give it the size of that. */
export function Skeleton({ className }: { className?: string }) {
  return <div aria-hidden className={cn("h-3 rounded-1 bg-select", className)} />;
}
