import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";

const look = cva("relative min-w-0 overflow-clip rounded-2 border", {
  variants: {
    variant: { paper: "bg-paper", sunken: "bg-sunken" },
    /** A stripe at the left: something is pending (`accent`) or failed (`danger`). */
    stripe: {
      accent:
        "before:absolute before:inset-y-0 before:left-0 before:border-l-stripe before:border-accent",
      danger:
        "before:absolute before:inset-y-0 before:left-0 before:border-l-stripe before:border-danger",
    },
  },
  defaultVariants: { variant: "paper" },
});

interface CardProps extends ComponentProps<"div">, VariantProps<typeof look> {}

/** A frame around one thing. `sunken` quotes what stands elsewhere. No card stands in a card. */
export function Card({ variant, stripe, className, ...props }: CardProps) {
  return <div className={cn(look({ variant, stripe }), className)} {...props} />;
}
