import { Tooltip as BaseTooltip } from "@base-ui/react/tooltip";
import { type ComponentProps, type ReactElement, type ReactNode, useEffect } from "react";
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
    <BaseTooltip.Root onOpenChange={keepClosedOnReturn}>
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

let lastKey = "";

/** A closing dialog gives the focus back, and a tooltip would then cover the neighbours. */
function keepClosedOnReturn(isOpen: boolean, details: BaseTooltip.Root.ChangeEventDetails): void {
  const hasMovedByKey = lastKey === "Tab" || lastKey.startsWith("Arrow");
  if (isOpen && details.reason === "trigger-focus" && !hasMovedByKey) details.cancel();
}

/** Once one tooltip has shown, its neighbours show at once. Stands at the root of a window. */
export function TooltipProvider(props: ComponentProps<typeof BaseTooltip.Provider>) {
  useEffect(() => {
    const noteKey = ({ key }: KeyboardEvent) => void (lastKey = key);
    window.addEventListener("keydown", noteKey, true);
    return () => window.removeEventListener("keydown", noteKey, true);
  }, []);
  return <BaseTooltip.Provider {...props} />;
}
