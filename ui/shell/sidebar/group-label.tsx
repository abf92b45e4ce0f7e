import type { ReactNode } from "react";
import { cn } from "#ui/kit/cn.ts";

interface GroupLabelProps {
  className?: string;
  children: string;
}

/** Stands over some of the rows of a sidebar. */
export function GroupLabel({ className, children }: GroupLabelProps) {
  return (
    <div className={cn("truncate px-2 pt-1 pb-0.5 text-micro text-3", className)}>{children}</div>
  );
}

/** Stands where there are no rows. */
export function EmptyNote({ children }: { children: ReactNode }) {
  return <p className="px-2 py-1 text-small text-3">{children}</p>;
}
