/*
 * Renders the full-width button that heads a foldable strip. It holds no open state itself: the
 * caller passes `open`, a click hands back the opposite value, and nothing folds until the caller
 * stores it.
 */
import { type ComponentProps, type ReactNode } from "react";
import { Chevron } from "#ui/kit/chevron.tsx";
import { cn } from "#ui/kit/cn.ts";

interface StripToggleProps extends Omit<ComponentProps<"button">, "onToggle"> {
  open: boolean;
  /**
   * Receives the wanted state, not the current one: with `open` true, a click passes false. The
   * native `onToggle` is omitted above because it takes an event.
   */
  onToggle: (open: boolean) => void;
  /** Before the chevron. */
  trailing?: ReactNode;
}

/** The header of a strip that folds. */
export function StripToggle({
  open,
  onToggle,
  trailing,
  className,
  children,
  ...props
}: StripToggleProps) {
  return (
    <button
      type="button"
      aria-expanded={open}
      onClick={() => onToggle(!open)}
      className={cn(
        "flex h-form w-full min-w-0 items-center gap-2 px-3 text-left text-small -outline-offset-2 icon-14 transition-colors hover:bg-hover",
        className,
      )}
      {...props}
    >
      {children}
      <span className="ml-auto flex shrink-0 items-center gap-2 text-3">
        {trailing}
        <Chevron open={open} />
      </span>
    </button>
  );
}
