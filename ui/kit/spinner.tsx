import type { ComponentProps } from "react";
import { cn } from "./cn.ts";

/** Turns while something runs. Put the words for it beside it. */
export function Spinner({ className, ...props }: ComponentProps<"span">) {
  return (
    <span
      aria-hidden
      className={cn(
        "size-3 shrink-0 animate-spin rounded-full border-spin border-line-2 border-t-current",
        className,
      )}
      {...props}
    />
  );
}
