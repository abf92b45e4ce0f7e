import type { Button as BaseButton } from "@base-ui/react/button";
import { cva, type VariantProps } from "class-variance-authority";
import { PlainButton } from "./button.tsx";
import { cn } from "./cn.ts";
import { Tooltip } from "./tooltip.tsx";

const look = cva(
  [
    "inline-flex shrink-0 items-center justify-center rounded-2 transition-colors",
    "data-disabled:bg-transparent data-disabled:bg-none data-disabled:text-off",
  ],
  {
    variants: {
      variant: {
        ghost:
          "text-2 hover:bg-hover hover:text-1 active:bg-press active:text-1 aria-pressed:bg-press aria-pressed:text-1 data-popup-open:bg-press data-popup-open:text-1",
        tool: "text-2 hover:bg-hover hover:text-1 active:bg-press aria-pressed:bg-accent-wash aria-pressed:text-accent",
        ink: "bg-ink text-on-ink hover:bg-ink-hover active:tint-press data-disabled:border data-disabled:border-line-2",
      },
      size: {
        xs: "size-chip icon-12",
        sm: "size-slim icon-14",
        md: "size-control icon-16",
      },
    },
  },
);

export interface IconButtonProps
  extends Omit<BaseButton.Props, "className" | "aria-label">, VariantProps<typeof look> {
  /** What the button does: its tooltip and its name for screen readers. */
  label: string;
  /** Takes the place of the label in the tooltip, such as why the button is disabled. */
  tooltip?: string;
  /** Shown in the tooltip, such as "mod+n". */
  shortcut?: string;
  /** Makes it a toggle. */
  pressed?: boolean;
  tooltipSide?: "top" | "right" | "bottom" | "left";
  className?: string;
}

/** `sm` stands in rows and cards, `xs` closes a tab. A `tool` changes what the pointer does. */
export function IconButton({
  label,
  tooltip = label,
  shortcut,
  pressed,
  variant = "ghost",
  size = "md",
  tooltipSide,
  className,
  ...props
}: IconButtonProps) {
  return (
    <Tooltip text={tooltip} shortcut={shortcut} side={tooltipSide}>
      <PlainButton
        aria-label={label}
        aria-pressed={pressed}
        className={cn(look({ variant, size }), className)}
        {...props}
      />
    </Tooltip>
  );
}
