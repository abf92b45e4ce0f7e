/*
 * A small label whose look comes from a variant, from a hue, or from both. The variant picks the
 * classes, and the hue sets the text colour as an inline style.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { type Hue, hueColor } from "./hue.ts";

const look = cva(
  "inline-flex h-mark max-w-full shrink-0 items-center gap-1 rounded-1 px-1.5 text-micro font-medium whitespace-nowrap icon-12",
  {
    variants: {
      variant: {
        plain: "bg-select text-2",
        line: "text-2 outline-1 -outline-offset-1 outline-line-2",
        ask: "bg-accent-wash text-accent",
        ok: "bg-ok-wash text-ok",
        warn: "bg-warn-wash text-warn",
        danger: "bg-danger-wash text-danger",
      },
    },
  },
);

interface BadgeProps extends ComponentProps<"span">, VariantProps<typeof look> {
  /** The kind of a card: outlined, with the text in its colour. */
  hue?: Hue;
}

/**
 * A given variant wins; otherwise a hue selects `line`, and neither gives `plain`. `style` is
 * spread after the hue, so a colour passed by the caller overrides it.
 */
export function Badge({ hue, variant, className, style, ...props }: BadgeProps) {
  return (
    <span
      className={cn(look({ variant: variant ?? (hue ? "line" : "plain") }), className)}
      style={hue ? { color: hueColor(hue), ...style } : style}
      {...props}
    />
  );
}
