import { ContextMenu as BaseContextMenu } from "@base-ui/react/context-menu";
import type { ReactElement, ReactNode } from "react";
import { MenuPopup } from "./menu.tsx";

interface ContextMenuProps {
  /** Items as in a `Menu`. */
  menu: ReactNode;
  onOpenChange?: (open: boolean) => void;
  /** The one element that returns the secondary click. */
  children: ReactElement;
}

export function ContextMenu({ menu, onOpenChange, children }: ContextMenuProps) {
  return (
    <BaseContextMenu.Root onOpenChange={(open) => onOpenChange?.(open)}>
      <BaseContextMenu.Trigger render={children} />
      <MenuPopup sideOffset={-5}>{menu}</MenuPopup>
    </BaseContextMenu.Root>
  );
}
