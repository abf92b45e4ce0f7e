/*
 * Wraps one tool of the visual editor's toolbar in a popover that opens from an icon button,
 * labelled with the tooltip or, without one, the title.
 */
import type { ReactNode } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Popover } from "#ui/kit/popover.tsx";

interface StyleToolPopoverProps {
  icon: ReactNode;
  title: string;
  tooltip?: string;
  children: ReactNode;
}

export function StyleToolPopover({
  icon,
  title,
  tooltip = title,
  children,
}: StyleToolPopoverProps) {
  return (
    <Popover
      title={title}
      className="w-sm"
      trigger={<IconButton label={tooltip}>{icon}</IconButton>}
    >
      {children}
    </Popover>
  );
}
