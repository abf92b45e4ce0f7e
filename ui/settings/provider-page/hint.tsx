import { Tooltip } from "@base-ui/react/tooltip";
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
    <Tooltip.Root
      open={open}
      onOpenChange={(_, { reason }) => {
        if (reason === "escape-key" || reason === "outside-press") onDismiss();
      }}
    >
      <Tooltip.Portal>
        <Tooltip.Positioner
          anchor={anchor}
          side="bottom"
          sideOffset={6}
          collisionPadding={4}
          className="data-anchor-hidden:invisible"
        >
          <Tooltip.Popup
            role="status"
            className="rounded-2 bg-ink px-2 py-1 text-small text-on-ink shadow-menu"
          >
            {children}
          </Tooltip.Popup>
        </Tooltip.Positioner>
      </Tooltip.Portal>
    </Tooltip.Root>
  );
}
