import { cn } from "./cn.ts";

const colors = {
  plain: "text-3",
  accent: "text-accent",
  ok: "text-ok",
  warn: "text-warn",
  danger: "text-danger",
};

interface DotProps {
  variant?: keyof typeof colors;
  /** What the dot means, as a tooltip and for screen readers, where no word stands beside it. */
  label?: string;
  className?: string;
}

export function Dot({ variant = "plain", label, className }: DotProps) {
  return (
    <span
      role={label && "img"}
      aria-label={label}
      title={label}
      className={cn("size-dot shrink-0 rounded-full bg-current", colors[variant], className)}
    />
  );
}
