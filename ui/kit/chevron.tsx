import { ChevronRight } from "lucide-react";
import { cn } from "./cn.ts";

/** Points right while closed and down while open. */
export function Chevron({ open, className }: { open: boolean; className?: string }) {
  return (
    <ChevronRight
      className={cn(
        "text-3 transition-transform duration-slide ease-slide",
        open && "rotate-90",
        className,
      )}
    />
  );
}
