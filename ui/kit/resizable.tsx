import { type ComponentProps, type ReactNode, useEffect, useState } from "react";
import { Group, type GroupProps, Panel, Separator, useDefaultLayout } from "react-resizable-panels";
import { cn } from "./cn.ts";
import { useKitTexts } from "./texts.ts";

interface ResizableGroupProps extends Omit<
  GroupProps,
  "id" | "defaultLayout" | "onLayoutChanged" | "children"
> {
  /** The sizes are saved under this name and come back when the group shows again. */
  id: string;
  onLayoutChanged?: GroupProps["onLayoutChanged"];
  /** `ResizablePanel`s, each with an `id`, and a `ResizableDivider` between each two. */
  children: ReactNode;
}

/** Panels side by side, or `orientation="vertical"` over each other. */
export function ResizableGroup({ id, onLayoutChanged, className, ...props }: ResizableGroupProps) {
  const saved = useDefaultLayout({ id, storage: localStorage });
  const [hasAppeared, setAppeared] = useState(false);
  useEffect(() => {
    const frame = requestAnimationFrame(() => setAppeared(true));
    return () => cancelAnimationFrame(frame);
  }, []);
  return (
    <Group
      id={id}
      defaultLayout={saved.defaultLayout}
      onLayoutChanged={(layout, meta) => {
        saved.onLayoutChanged(layout, meta);
        onLayoutChanged?.(layout, meta);
      }}
      // Sizes slide when a button changes them, and follow the pointer at once while it drags. What
      // is set as the group appears stands there from the first frame.
      className={cn(
        hasAppeared &&
          "[&:not(:has(>[data-separator=active]))>[data-panel]]:transition-[flex-grow]",
        className,
      )}
      {...props}
    />
  );
}

/** Sizes are texts in percent ("30%") or numbers of pixels. */
export const ResizablePanel = Panel;

export function ResizableDivider({ className, ...props }: ComponentProps<typeof Separator>) {
  const texts = useKitTexts();
  return (
    <Separator
      aria-label={texts.resizePanels}
      className={cn(
        "relative w-px shrink-0 bg-line transition-colors aria-[orientation=horizontal]:h-px aria-[orientation=horizontal]:w-full",
        "data-[separator=active]:bg-accent data-[separator=hover]:bg-line-field",
        className,
      )}
      {...props}
    />
  );
}
