import type { ComponentProps } from "react";
import { cn } from "./cn.ts";

/**
 * Plain table markup inside: `thead`, `tbody`, `tr`, `th`, `td`. Cells with digits take
 * `text-right tabular-nums`; the chosen row `aria-selected`.
 */
export function Table({ className, ...props }: ComponentProps<"table">) {
  return (
    <table
      className={cn(
        "w-full text-left [&_td]:h-form [&_td]:border-b [&_td]:px-2 [&_th]:h-control [&_th]:border-b [&_th]:px-2 [&_th]:text-small [&_th]:font-medium [&_th]:text-3",
        "[&_tbody>tr:hover]:bg-hover [&_tbody>tr[aria-selected=true]]:bg-select [&_tr[aria-selected=true]>td:first-child]:border-l-mark [&_tr[aria-selected=true]>td:first-child]:border-l-accent",
        className,
      )}
      {...props}
    />
  );
}
