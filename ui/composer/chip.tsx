import type { ComponentProps } from "react";
import { cn } from "#ui/kit/cn.ts";

/** One thing that goes with the next prompt, followed by its small buttons. */
export function Chip({ className, ...props }: ComponentProps<"li">) {
  return (
    <li
      className={cn(
        "flex min-h-control max-w-full items-center gap-1.5 rounded-2 border bg-sunken py-1 pr-1 pl-2 text-small icon-14",
        className,
      )}
      {...props}
    />
  );
}

export function ChipList({ className, ...props }: ComponentProps<"ul">) {
  return (
    <ul
      className={cn("flex max-h-[8rem] flex-wrap items-center gap-1 overflow-y-auto", className)}
      {...props}
    />
  );
}
