import { ContextMenu as BaseContextMenu } from "@base-ui/react/context-menu";
import type { ReactElement, ReactNode } from "react";
import { menuPopup } from "./menu-look.tsx";

interface ContextMenuProps {
  /** The same items as in a `Menu`. */
  menu: ReactNode;
  onOpenChange?: (open: boolean) => void;
  /** The one element that returns the secondary click. */
  children: ReactElement;
}

export function ContextMenu({ menu, onOpenChange, children }: ContextMenuProps) {
  return (
    <BaseContextMenu.Root onOpenChange={(open) => onOpenChange?.(open)}>
      <BaseContextMenu.Trigger render={children} />
      <BaseContextMenu.Portal>
        <BaseContextMenu.Positioner collisionPadding={8} className="outline-none">
          <BaseContextMenu.Popup className={menuPopup}>{menu}</BaseContextMenu.Popup>
        </BaseContextMenu.Positioner>
      </BaseContextMenu.Portal>
    </BaseContextMenu.Root>
  );
}
