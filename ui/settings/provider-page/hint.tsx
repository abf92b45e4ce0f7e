import { Popover } from "@base-ui/react/popover";
import type { RefObject } from "react";

interface HintProps {
  anchor: RefObject<HTMLElement | null>;
  open: boolean;
  /** Receives Escape and any click elsewhere. */
  onDismiss: () => void;
  children: string;
}

/** Points at the next step without being asked for, and leaves the focus where it is. */
export function Hint({ anchor, open, onDismiss, children }: HintProps) {
  return (
    <Popover.Root open={open} onOpenChange={(next) => !next && onDismiss()}>
      <Popover.Portal>
        <Popover.Positioner
          anchor={anchor}
          side="bottom"
          sideOffset={6}
          collisionPadding={4}
          className="data-anchor-hidden:invisible"
        >
          <Popover.Popup
            role="status"
            initialFocus={false}
            finalFocus={false}
            className="rounded-2 bg-ink px-2 py-1 text-small text-on-ink shadow-menu outline-none"
          >
            {children}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}
