/*
 * Wraps react-resizable-panels in project styles and its own prop conventions. A
 * ResizablePanelGroup holds ResizablePanel elements with a ResizableHandle between neighbours, and
 * the library moves the space as a handle is dragged.
 */
import type { ComponentProps } from "react";
import { GripVertical } from "lucide-react";
import { Group, Panel, Separator } from "react-resizable-panels";
import { cn } from "@/lib/utils";

/**
 * The library's orientation is left out of the prop type, so direction is the one way to set it.
 */
function ResizablePanelGroup({
  direction = "horizontal",
  className,
  ...props
}: Omit<ComponentProps<typeof Group>, "orientation"> & {
  direction?: "horizontal" | "vertical";
}) {
  return <Group orientation={direction} className={cn("flex size-full", className)} {...props} />;
}

type Size = number | string;

/** Numbers are percentages of the group; a text may name another unit. */
function ResizablePanel({
  defaultSize,
  minSize,
  maxSize,
  collapsedSize,
  ...props
}: ComponentProps<typeof Panel>) {
  // Panel reads a number as pixels but a text without unit as a percentage, so 25 is passed as
  // "25". undefined stays as it is; otherwise it would become the text "undefined".
  const asText = (size?: Size) => (size === undefined ? size : String(size));
  return (
    <Panel
      defaultSize={asText(defaultSize)}
      minSize={asText(minSize)}
      maxSize={asText(maxSize)}
      collapsedSize={asText(collapsedSize)}
      {...props}
    />
  );
}

function ResizableHandle({
  withHandle = false,
  className,
  ...props
}: ComponentProps<typeof Separator> & { withHandle?: boolean }) {
  // A separator lies across its group, so the aria-[orientation=horizontal] classes apply in a
  // vertical group. The after element widens the 1 px line to a 4 px grab area.
  return (
    <Separator
      className={cn(
        "relative flex w-px items-center justify-center bg-border after:absolute after:inset-y-0 after:left-1/2 after:w-1 after:-translate-x-1/2 focus-visible:outline-none focus-visible:ring-1 focus-visible:ring-ring aria-[orientation=horizontal]:h-px aria-[orientation=horizontal]:w-full aria-[orientation=horizontal]:after:inset-x-0 aria-[orientation=horizontal]:after:inset-y-auto aria-[orientation=horizontal]:after:h-1 aria-[orientation=horizontal]:after:w-full aria-[orientation=horizontal]:after:translate-x-0 [&[aria-orientation=horizontal]>div]:rotate-90",
        className,
      )}
      {...props}
    >
      {withHandle && (
        <div className="z-10 flex h-4 w-3 items-center justify-center rounded-sm border bg-border">
          <GripVertical className="size-2.5" />
        </div>
      )}
    </Separator>
  );
}

export { ResizablePanelGroup, ResizablePanel, ResizableHandle };
