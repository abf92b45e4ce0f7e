import { cn } from "./cn.ts";

interface CountProps {
  value: number;
  /** Higher values show as "100+". */
  max?: number;
  className?: string;
}

/** How many things wait for the user. */
export function Count({ value, max = 100, className }: CountProps) {
  return (
    <span
      className={cn(
        "h-box min-w-box shrink-0 rounded-full bg-danger px-1 text-center text-count font-semibold text-on-danger tabular-nums",
        className,
      )}
    >
      {value > max ? `${max}+` : value}
    </span>
  );
}
