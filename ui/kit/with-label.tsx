import type { ReactNode } from "react";
import { cn } from "./cn.ts";

export interface LabelProps {
  /** Stands at the right and is part of the target. */
  label?: ReactNode;
  /** A line under the label. */
  description?: ReactNode;
  /** Of the whole, label and all. */
  className?: string;
}

/** Puts a label at the right of a switch, checkbox or radio button. */
export function WithLabel({
  label,
  description,
  className,
  children,
}: LabelProps & { children: ReactNode }) {
  return (
    <label className={cn("flex min-w-0 items-start gap-2", className)}>
      <span className="flex h-chip items-center">{children}</span>
      <span className="min-w-0">
        <span className={cn(description && "font-medium")}>{label}</span>
        {description && <span className="block text-small text-2">{description}</span>}
      </span>
    </label>
  );
}
