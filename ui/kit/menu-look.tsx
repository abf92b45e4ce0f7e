import { Check } from "lucide-react";

// Menus, selects and the command list look alike.

export const menuPopup =
  "max-h-(--available-height) min-w-menu max-w-(--available-width) overflow-y-auto overscroll-contain rounded-3 border border-line-2 bg-raised p-1 shadow-menu outline-none transition-opacity data-ending-style:opacity-0 data-starting-style:opacity-0";

export const menuRow =
  "flex min-h-control items-center gap-2 rounded-2 px-2 text-ui text-1 icon-14 outline-none select-none data-highlighted:bg-select data-popup-open:bg-select data-disabled:text-off";

export const menuLabel = "px-2 py-1 text-small text-3";

/** On a highlighted row the third text tone steps up to the second, which keeps the contrast. */
export const menuHint =
  "text-small text-3 in-data-highlighted:text-2 in-data-popup-open:text-2 in-data-disabled:text-off";

/** The column of a row that holds its check mark, or the space for it. */
export function MenuCheck() {
  return (
    <span className="flex h-chip items-center">
      <Check className="invisible text-accent in-data-checked:visible in-data-selected:visible" />
    </span>
  );
}
