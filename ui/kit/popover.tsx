import { Popover as BasePopover } from "@base-ui/react/popover";
import type { ReactElement, ReactNode } from "react";
import { cn } from "./cn.ts";

interface PopoverProps {
  /** The button that opens it. */
  trigger: ReactElement;
  title?: ReactNode;
  /** The popover's accessible name, when it has no title. */
  label?: string;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  /** For facts that need no click. */
  openOnHover?: boolean;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** What gets the focus after it has closed, in place of the trigger. */
  finalFocus?: () => HTMLElement | null;
  className?: string;
  children: ReactNode;
}

/** A few controls or facts beside the button that they belong to. For mere commands take `Menu`. */
export function Popover({
  trigger,
  title,
  label,
  side = "bottom",
  align = "start",
  openOnHover,
  open,
  onOpenChange,
  finalFocus,
  className,
  children,
}: PopoverProps) {
  return (
    <BasePopover.Root open={open} onOpenChange={(next) => onOpenChange?.(next)}>
      <BasePopover.Trigger render={trigger} openOnHover={openOnHover} />
      <BasePopover.Portal>
        <BasePopover.Positioner
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          className="outline-none"
        >
          <BasePopover.Popup
            aria-label={label}
            finalFocus={finalFocus}
            className={cn(
              "flex max-h-(--available-height) max-w-(--available-width) min-w-menu flex-col gap-3 overflow-y-auto rounded-3 border border-line-2 bg-raised p-3 shadow-menu outline-none",
              "transition-opacity data-ending-style:opacity-0 data-starting-style:opacity-0",
              className,
            )}
          >
            {title && <BasePopover.Title className="font-semibold">{title}</BasePopover.Title>}
            {children}
          </BasePopover.Popup>
        </BasePopover.Positioner>
      </BasePopover.Portal>
    </BasePopover.Root>
  );
}
