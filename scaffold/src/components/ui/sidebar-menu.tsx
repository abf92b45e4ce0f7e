/*
 * Supplies the groups, menus, buttons and submenus that go inside a sidebar. The parts coordinate
 * mostly through CSS: an ancestor carries data-collapsible, and the group-data-[collapsible=icon]
 * rules here shrink or hide parts when it reads "icon". Within a menu row, SidebarMenuItem is the
 * named group and positioning anchor that the button and action refer to. SidebarMenuButton alone
 * reads the sidebar context, to decide when its tooltip may show.
 */
import type { ComponentProps } from "react";
import { cva, type VariantProps } from "class-variance-authority";
import { Slot } from "radix-ui";
import { useSidebar } from "@/components/ui/sidebar-state";
import { Skeleton } from "@/components/ui/skeleton";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/components/ui/tooltip";
import { cn } from "@/lib/utils";

/** Gives the look to the one child, a link for instance. */
type AsChild = { asChild?: boolean };

/**
 * The relative position makes the group the anchor for an absolutely placed SidebarGroupAction.
 */
function SidebarGroup({ className, ...props }: ComponentProps<"div">) {
  return <div className={cn("relative flex w-full min-w-0 flex-col p-2", className)} {...props} />;
}

function SidebarGroupLabel({
  className,
  asChild = false,
  ...props
}: ComponentProps<"div"> & AsChild) {
  // Slot renders no element of its own but merges the props and classes into its child, so asChild
  // needs exactly one child element that accepts them.
  const Component = asChild ? Slot.Root : "div";
  // In icon mode the label fades out and moves up by -mt-8, which equals its h-8 height. The
  // content below therefore closes the gap smoothly, which removing the label at once would not
  // allow.
  return (
    <Component
      className={cn(
        "flex h-8 shrink-0 items-center rounded-md px-2 text-xs font-medium text-sidebar-foreground/70 outline-none ring-sidebar-ring transition-[margin,opacity] duration-200 ease-linear focus-visible:ring-2 group-data-[collapsible=icon]:-mt-8 group-data-[collapsible=icon]:opacity-0 [&>svg]:size-4 [&>svg]:shrink-0",
        className,
      )}
      {...props}
    />
  );
}

/**
 * Sits in the top right corner of the nearest positioned ancestor, normally SidebarGroup, and
 * disappears in icon mode, where there is no room beside the icons.
 */
function SidebarGroupAction({
  className,
  asChild = false,
  ...props
}: ComponentProps<"button"> & AsChild) {
  const Component = asChild ? Slot.Root : "button";
  return (
    <Component
      className={cn(
        "absolute right-3 top-3.5 flex aspect-square w-5 items-center justify-center rounded-md p-0 text-sidebar-foreground outline-none ring-sidebar-ring transition-transform hover:bg-sidebar-accent hover:text-sidebar-accent-foreground focus-visible:ring-2 group-data-[collapsible=icon]:hidden [&>svg]:size-4 [&>svg]:shrink-0",
        className,
      )}
      {...props}
    />
  );
}

function SidebarGroupContent({ className, ...props }: ComponentProps<"div">) {
  return <div className={cn("w-full text-sm", className)} {...props} />;
}

function SidebarMenu({ className, ...props }: ComponentProps<"ul">) {
  return <ul className={cn("flex w-full min-w-0 flex-col gap-1", className)} {...props} />;
}

/**
 * The name menu-item keeps the hover, focus and has rules of the row apart from the unnamed group
 * on the sidebar itself. The relative position anchors the action and the badge.
 */
function SidebarMenuItem({ className, ...props }: ComponentProps<"li">) {
  return <li className={cn("group/menu-item relative", className)} {...props} />;
}

/**
 * The has rule adds pr-8 when the row contains an element marked data-sidebar="menu-action", so
 * that long text ends before the action. In icon mode !size-8 overrides the height of the chosen
 * size: a "lg" button goes from 3rem to 2rem square. The outline variant draws its line as a
 * shadow, which takes no space in the layout.
 */
const sidebarMenuButtonVariants = cva(
  "peer/menu-button flex w-full items-center gap-2 overflow-hidden rounded-md p-2 text-left text-sm outline-none ring-sidebar-ring transition-[width,height,padding] hover:bg-sidebar-accent hover:text-sidebar-accent-foreground focus-visible:ring-2 active:bg-sidebar-accent active:text-sidebar-accent-foreground disabled:pointer-events-none disabled:opacity-50 group-has-[[data-sidebar=menu-action]]/menu-item:pr-8 aria-disabled:pointer-events-none aria-disabled:opacity-50 data-[active=true]:bg-sidebar-accent data-[active=true]:font-medium data-[active=true]:text-sidebar-accent-foreground group-data-[collapsible=icon]:!size-8 group-data-[collapsible=icon]:!p-2 [&>span:last-child]:truncate [&>svg]:size-4 [&>svg]:shrink-0",
  {
    variants: {
      variant: {
        default: "",
        outline:
          "bg-background shadow-[0_0_0_1px_hsl(var(--sidebar-border))] hover:shadow-[0_0_0_1px_hsl(var(--sidebar-accent))]",
      },
      size: {
        default: "h-8 text-sm",
        sm: "h-7 text-xs",
        lg: "h-12 text-sm group-data-[collapsible=icon]:!p-0",
      },
    },
    defaultVariants: { variant: "default", size: "default" },
  },
);

/**
 * Renders a menu button, wrapped in a tooltip when one is given. It calls useSidebar even without
 * a tooltip, so it throws outside a SidebarProvider.
 */
function SidebarMenuButton({
  asChild = false,
  isActive = false,
  variant,
  size,
  tooltip,
  className,
  ...props
}: ComponentProps<"button"> &
  VariantProps<typeof sidebarMenuButtonVariants> &
  AsChild & {
    isActive?: boolean;
    /** Names the button while only its icon shows. */
    tooltip?: string | ComponentProps<typeof TooltipContent>;
  }) {
  const { isMobile, state } = useSidebar();
  const Component = asChild ? Slot.Root : "button";
  // React writes the boolean as the text "true" or "false", which is what the data-[active=true]
  // rules match. Props are spread last, so a caller can override data-active.
  const button = (
    <Component
      data-active={isActive}
      className={cn(sidebarMenuButtonVariants({ variant, size }), className)}
      {...props}
    />
  );
  // An empty string counts as no tooltip too.
  if (!tooltip) return button;
  // Text becomes the children of the tooltip. An object is spread after the defaults below, so it
  // can replace side, align or even hidden.
  const content = typeof tooltip === "string" ? { children: tooltip } : tooltip;
  // The trigger uses asChild to put its handlers on the existing button, since nesting one button
  // in another is invalid HTML. The tooltip is unhidden just for a collapsed sidebar on a wide
  // screen: "collapsed" with isMobile false gives hidden=false, while "expanded" gives true. On
  // mobile the stored state may still be "collapsed" although the sheet shows full labels, hence
  // the second test.
  return (
    <Tooltip>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent
        side="right"
        align="center"
        hidden={state !== "collapsed" || isMobile}
        {...content}
      />
    </Tooltip>
  );
}

function SidebarMenuAction({
  className,
  asChild = false,
  showOnHover = false,
  ...props
}: ComponentProps<"button"> & AsChild & { showOnHover?: boolean }) {
  const Component = asChild ? Slot.Root : "button";
  // The data-sidebar mark is what the has rule of SidebarMenuButton looks for; without it the
  // button text would run under the action. With showOnHover the action is transparent from the md
  // breakpoint up until the row is hovered or focused or the action itself is open. Below md it
  // stays visible, as touch screens have no hover.
  return (
    <Component
      data-sidebar="menu-action"
      className={cn(
        "absolute right-1 top-1.5 flex aspect-square w-5 items-center justify-center rounded-md p-0 text-sidebar-foreground outline-none ring-sidebar-ring transition-transform hover:bg-sidebar-accent hover:text-sidebar-accent-foreground focus-visible:ring-2 group-data-[collapsible=icon]:hidden [&>svg]:size-4 [&>svg]:shrink-0",
        showOnHover &&
          "group-focus-within/menu-item:opacity-100 group-hover/menu-item:opacity-100 data-[state=open]:opacity-100 md:opacity-0",
        className,
      )}
      {...props}
    />
  );
}

/**
 * Clicks pass through the badge to the button beneath it. It carries no menu-action mark, so the
 * button reserves no padding for it. Tabular digits keep a changing count from jittering.
 */
function SidebarMenuBadge({ className, ...props }: ComponentProps<"div">) {
  return (
    <div
      className={cn(
        "pointer-events-none absolute right-1 top-1.5 flex h-5 min-w-5 select-none items-center justify-center rounded-md px-1 text-xs font-medium tabular-nums text-sidebar-foreground group-data-[collapsible=icon]:hidden",
        className,
      )}
      {...props}
    />
  );
}

function SidebarMenuSkeleton({
  className,
  showIcon = false,
  ...props
}: ComponentProps<"div"> & { showIcon?: boolean }) {
  // The h-8 row matches the default height of SidebarMenuButton, so replacing the placeholder with
  // real entries does not shift the list.
  return (
    <div className={cn("flex h-8 items-center gap-2 rounded-md px-2", className)} {...props}>
      {showIcon && <Skeleton className="size-4 rounded-md" />}
      <Skeleton className="h-4 w-2/3" />
    </div>
  );
}

/**
 * The list moves one pixel right and SidebarMenuSubButton moves one pixel back, so the shift
 * affects the border line but not the buttons. Change the two together. The whole submenu is
 * hidden in icon mode.
 */
function SidebarMenuSub({ className, ...props }: ComponentProps<"ul">) {
  return (
    <ul
      className={cn(
        "mx-3.5 flex min-w-0 translate-x-px flex-col gap-1 border-l border-sidebar-border px-2.5 py-0.5 group-data-[collapsible=icon]:hidden",
        className,
      )}
      {...props}
    />
  );
}

/**
 * Adds no look of its own; the spacing comes from the gap of SidebarMenuSub.
 */
function SidebarMenuSubItem(props: ComponentProps<"li">) {
  return <li {...props} />;
}

/**
 * Renders a link by default. Links have no disabled attribute, so the dimmed look depends on
 * aria-disabled. The size changes the text and leaves the h-7 height alone.
 */
function SidebarMenuSubButton({
  asChild = false,
  size = "md",
  isActive = false,
  className,
  ...props
}: ComponentProps<"a"> & AsChild & { size?: "sm" | "md"; isActive?: boolean }) {
  const Component = asChild ? Slot.Root : "a";
  return (
    <Component
      data-active={isActive}
      className={cn(
        "flex h-7 min-w-0 -translate-x-px items-center gap-2 overflow-hidden rounded-md px-2 text-sidebar-foreground outline-none ring-sidebar-ring hover:bg-sidebar-accent hover:text-sidebar-accent-foreground focus-visible:ring-2 aria-disabled:pointer-events-none aria-disabled:opacity-50 data-[active=true]:bg-sidebar-accent data-[active=true]:text-sidebar-accent-foreground [&>span:last-child]:truncate [&>svg]:size-4 [&>svg]:shrink-0",
        size === "sm" ? "text-xs" : "text-sm",
        className,
      )}
      {...props}
    />
  );
}

export {
  SidebarGroup,
  SidebarGroupAction,
  SidebarGroupContent,
  SidebarGroupLabel,
  SidebarMenu,
  SidebarMenuAction,
  SidebarMenuBadge,
  SidebarMenuButton,
  SidebarMenuItem,
  SidebarMenuSkeleton,
  SidebarMenuSub,
  SidebarMenuSubButton,
  SidebarMenuSubItem,
};
