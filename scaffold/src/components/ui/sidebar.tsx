/*
 * Lays out the sidebar itself, its header, content and footer, and the page area beside it.
 * Sidebar reads the shared state and renders one of three forms: a static column, a sheet on
 * mobile, or a fixed panel with a spacer that holds its place. The fixed form publishes its state
 * as data attributes, which descendants read through group rules and SidebarInset through peer
 * rules. SidebarTrigger and SidebarRail change that state with toggleSidebar. The menu and state
 * modules are exported again from here, so callers can import everything from one place.
 */
import type { ComponentProps } from "react";
import { PanelLeft } from "lucide-react";
import { Button } from "@/components/ui/button";
import { Input } from "@/components/ui/input";
import { Separator } from "@/components/ui/separator";
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from "@/components/ui/sheet";
import { useSidebar } from "@/components/ui/sidebar-state";
import { cn } from "@/lib/utils";

export * from "@/components/ui/sidebar-menu";
export * from "@/components/ui/sidebar-state";

type SidebarProps = ComponentProps<"div"> & {
  side?: "left" | "right";
  variant?: "sidebar" | "floating" | "inset";
  /** What remains of a closed sidebar: nothing, its icons, or all of it. */
  collapsible?: "offcanvas" | "icon" | "none";
};

function Sidebar({
  side = "left",
  variant = "sidebar",
  collapsible = "offcanvas",
  className,
  children,
  ...props
}: SidebarProps) {
  // Runs before the early returns, as hooks must, so even a sidebar that never collapses needs the
  // provider.
  const { isMobile, state, openMobile, setOpenMobile } = useSidebar();

  // Tested before isMobile, so this form stays a plain column on narrow screens and never becomes
  // a sheet. The open state, side and variant have no effect on it.
  if (collapsible === "none") {
    return (
      <div
        className={cn(
          "flex h-full w-[--sidebar-width] flex-col bg-sidebar text-sidebar-foreground",
          className,
        )}
        {...props}
      >
        {children}
      </div>
    );
  }

  if (isMobile) {
    // The sheet follows openMobile, so closing it leaves the wide-screen state untouched. Its
    // built-in close button is hidden by the [&>button] rule. The header is visually hidden but
    // stays in the markup to give the dialog a name and description for screen readers.
    return (
      <Sheet open={openMobile} onOpenChange={setOpenMobile}>
        <SheetContent
          side={side}
          className="w-72 bg-sidebar p-0 text-sidebar-foreground [&>button]:hidden"
        >
          <SheetHeader className="sr-only">
            <SheetTitle>Sidebar</SheetTitle>
            <SheetDescription>The navigation of this page</SheetDescription>
          </SheetHeader>
          <div className="flex size-full flex-col">{children}</div>
        </SheetContent>
      </Sheet>
    );
  }

  // The "floating" and "inset" variants stand off the screen edge with p-2, so their icon widths
  // have to include that padding.
  const isDetached = variant !== "sidebar";
  // data-collapsible is filled in only while collapsed: with collapsible="icon" it reads "icon"
  // when collapsed and "" when expanded, so icon rules in descendants switch off by themselves.
  // The spacer and the panel animate with the same duration and must agree on width. For a
  // detached icon sidebar with default widths the spacer is 3rem + 1rem = 4rem. The panel adds
  // 2px, which leaves room for the side borders of the floating variant. In "offcanvas" the spacer
  // shrinks to zero while the panel slides out by its full width.
  return (
    <div
      className="group peer hidden text-sidebar-foreground md:block"
      data-state={state}
      data-collapsible={state === "collapsed" ? collapsible : ""}
      data-variant={variant}
      data-side={side}
    >
      {/* Keeps the place of the fixed sidebar in the page. */}
      <div
        className={cn(
          "relative w-[--sidebar-width] bg-transparent transition-[width] duration-200 ease-linear group-data-[collapsible=offcanvas]:w-0",
          isDetached
            ? "group-data-[collapsible=icon]:w-[calc(var(--sidebar-width-icon)+1rem)]"
            : "group-data-[collapsible=icon]:w-[--sidebar-width-icon]",
        )}
      />
      <div
        className={cn(
          "fixed inset-y-0 z-10 hidden h-svh w-[--sidebar-width] transition-[left,right,width] duration-200 ease-linear md:flex",
          side === "left"
            ? "left-0 group-data-[collapsible=offcanvas]:left-[calc(var(--sidebar-width)*-1)]"
            : "right-0 group-data-[collapsible=offcanvas]:right-[calc(var(--sidebar-width)*-1)]",
          isDetached
            ? "p-2 group-data-[collapsible=icon]:w-[calc(var(--sidebar-width-icon)+1rem+2px)]"
            : "group-data-[collapsible=icon]:w-[--sidebar-width-icon] group-data-[side=left]:border-r group-data-[side=right]:border-l",
          className,
        )}
        {...props}
      >
        <div className="flex size-full flex-col bg-sidebar group-data-[variant=floating]:rounded-lg group-data-[variant=floating]:border group-data-[variant=floating]:border-sidebar-border group-data-[variant=floating]:shadow">
          {children}
        </div>
      </div>
    </div>
  );
}

/**
 * Toggles the sidebar from any place inside the provider. onClick is taken out of the props so
 * that the later spread cannot replace the combined handler.
 */
function SidebarTrigger({ className, onClick, ...props }: ComponentProps<typeof Button>) {
  const { toggleSidebar } = useSidebar();
  return (
    <Button
      variant="ghost"
      size="icon"
      className={cn("size-7", className)}
      onClick={(event) => {
        // The caller's handler runs first and sees the state before the change. Calling
        // preventDefault in it does not stop the toggle.
        onClick?.(event);
        toggleSidebar();
      }}
      {...props}
    >
      <PanelLeft />
      <span className="sr-only">Toggle Sidebar</span>
    </Button>
  );
}

/** The edge of the sidebar, which opens and closes it by a click. */
function SidebarRail({ className, ...props }: ComponentProps<"button">) {
  const { toggleSidebar } = useSidebar();
  // A tabIndex of -1 keeps the rail out of the Tab order; the keyboard shortcut does the same job.
  // The side rules need the data-side attribute of the surrounding Sidebar.
  return (
    <button
      aria-label="Toggle Sidebar"
      title="Toggle Sidebar"
      tabIndex={-1}
      onClick={toggleSidebar}
      className={cn(
        "absolute inset-y-0 z-20 hidden w-4 -translate-x-1/2 transition-all ease-linear after:absolute after:inset-y-0 after:left-1/2 after:w-0.5 hover:after:bg-sidebar-border group-data-[side=left]:-right-4 group-data-[side=right]:left-0 group-data-[side=left]:cursor-w-resize group-data-[side=right]:cursor-e-resize sm:flex",
        className,
      )}
      {...props}
    />
  );
}

/** The page beside an inset sidebar. */
function SidebarInset({ className, ...props }: ComponentProps<"main">) {
  // Peer rules match earlier siblings only, so this element must follow Sidebar under the same
  // parent. The inset height subtracts 1rem for the m-2 margins, 0.5rem at the top and 0.5rem at
  // the bottom. The left margin is zero while expanded, because the padding of the panel already
  // makes the gap, and returns when the sidebar is collapsed.
  return (
    <main
      className={cn(
        "relative flex min-h-svh flex-1 flex-col bg-background peer-data-[variant=inset]:min-h-[calc(100svh-1rem)] md:peer-data-[variant=inset]:m-2 md:peer-data-[variant=inset]:ml-0 md:peer-data-[state=collapsed]:peer-data-[variant=inset]:ml-2 md:peer-data-[variant=inset]:rounded-xl md:peer-data-[variant=inset]:shadow",
        className,
      )}
      {...props}
    />
  );
}

function SidebarInput({ className, ...props }: ComponentProps<typeof Input>) {
  return (
    <Input
      className={cn(
        "h-8 w-full bg-background shadow-none focus-visible:ring-sidebar-ring",
        className,
      )}
      {...props}
    />
  );
}

function SidebarHeader({ className, ...props }: ComponentProps<"div">) {
  return <div className={cn("flex flex-col gap-2 p-2", className)} {...props} />;
}

function SidebarFooter({ className, ...props }: ComponentProps<"div">) {
  return <div className={cn("flex flex-col gap-2 p-2", className)} {...props} />;
}

/**
 * Full width plus the mx-2 margins would overflow the sidebar, so the width is set to auto.
 */
function SidebarSeparator({ className, ...props }: ComponentProps<typeof Separator>) {
  return <Separator className={cn("mx-2 w-auto bg-sidebar-border", className)} {...props} />;
}

/**
 * Takes the height left between header and footer. Without min-h-0 a flex child would not shrink
 * below its content, and the whole column would overflow instead of this part scrolling. Icon mode
 * cuts off the overflow.
 */
function SidebarContent({ className, ...props }: ComponentProps<"div">) {
  return (
    <div
      className={cn(
        "flex min-h-0 flex-1 flex-col gap-2 overflow-auto group-data-[collapsible=icon]:overflow-hidden",
        className,
      )}
      {...props}
    />
  );
}

export {
  Sidebar,
  SidebarContent,
  SidebarFooter,
  SidebarHeader,
  SidebarInput,
  SidebarInset,
  SidebarRail,
  SidebarSeparator,
  SidebarTrigger,
};
