import { Tooltip as BaseTooltip } from "@base-ui/react/tooltip";
import type { ReactElement, ReactNode } from "react";
import { usePopupLandmark } from "./popup-landmark.ts";
import { Shortcut } from "./shortcut.tsx";

interface TooltipProps {
  text: ReactNode;
  /** Such as "mod+shift+c". */
  shortcut?: string;
  side?: "top" | "right" | "bottom" | "left";
  /** The one element that the tooltip tells about. */
  children: ReactElement;
}

/** A word about a control. It is never the only place of something that the user must know. */
export function Tooltip({ text, shortcut, side = "bottom", children }: TooltipProps) {
  const landmark = usePopupLandmark("tooltip");
  return (
    <BaseTooltip.Root>
      <BaseTooltip.Trigger render={children} />
      <BaseTooltip.Portal {...landmark}>
        <BaseTooltip.Positioner side={side} sideOffset={6} collisionPadding={4}>
          <BaseTooltip.Popup className="flex max-w-md items-center gap-2 rounded-2 bg-ink px-2 py-1 text-small wrap-anywhere text-on-ink shadow-menu transition-opacity data-ending-style:opacity-0 data-starting-style:opacity-0">
            {text}
            {shortcut && <Shortcut keys={shortcut} look="plain" className="opacity-72" />}
          </BaseTooltip.Popup>
        </BaseTooltip.Positioner>
      </BaseTooltip.Portal>
    </BaseTooltip.Root>
  );
}

/** Once one tooltip has shown, its neighbours show at once. Stands at the root of a window. */
export const TooltipProvider = BaseTooltip.Provider;
