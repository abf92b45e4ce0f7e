import { type ReactNode, useId } from "react";
import { cn } from "./cn.ts";

export interface LabelProps {
  /** Stands at the right and is part of the target. */
  label?: ReactNode;
  /** A line under the label. */
  description?: ReactNode;
  /** For the label and the control together. */
  className?: string;
}

interface WithLabelProps extends LabelProps {
  /** Renders the control, which takes these ids for its name and description. */
  children: (ids: { "aria-labelledby"?: string; "aria-describedby"?: string }) => ReactNode;
}

/** Puts a label, where there is one, at the right of a switch, checkbox or radio button. */
export function WithLabel({ label, description, className, children }: WithLabelProps) {
  const id = useId();
  const descriptionId = description ? `${id}-description` : undefined;
  if (!label) return children({});
  return (
    <label className={cn("flex min-w-0 items-start gap-2", className)}>
      <span className="flex h-chip items-center">
        {children({ "aria-labelledby": id, "aria-describedby": descriptionId })}
      </span>
      <span className="min-w-0">
        <span id={id} className={cn("own-direction", description && "font-medium")}>
          {label}
        </span>
        {description && (
          <span id={descriptionId} className="block text-small text-2">
            {description}
          </span>
        )}
      </span>
    </label>
  );
}
