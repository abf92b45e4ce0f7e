/*
 * Dresses Radix's context menu in the classes of menuStyles, which is kept in a module of its own.
 * Radix runs opening, focus, keyboard movement and the checked state; these wrappers add classes,
 * marks and arrows. Parts that need no look are passed on as they are. The caller's className is
 * handed to cn last, after the shared classes.
 */
import type { ComponentProps } from "react";
import { Check, ChevronRight, Circle } from "lucide-react";
import { ContextMenu as ContextMenuPrimitive } from "radix-ui";
import { menuStyles } from "@/components/ui/menu-styles";
import { cn } from "@/lib/utils";

const ContextMenu = ContextMenuPrimitive.Root;
const ContextMenuTrigger = ContextMenuPrimitive.Trigger;
const ContextMenuGroup = ContextMenuPrimitive.Group;
/**
 * ContextMenuContent brings its own portal, so this one is of use mainly around
 * ContextMenuSubContent.
 */
const ContextMenuPortal = ContextMenuPrimitive.Portal;
const ContextMenuSub = ContextMenuPrimitive.Sub;
/**
 * Holds the chosen value for the ContextMenuRadioItem elements inside it.
 */
const ContextMenuRadioGroup = ContextMenuPrimitive.RadioGroup;

/**
 * inset is taken out of the props, as it only selects a class and Radix does not know it. Children
 * are taken out too, so that the arrow can follow them; ml-auto pushes it to the far edge.
 */
function ContextMenuSubTrigger({
  className,
  inset,
  children,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.SubTrigger> & { inset?: boolean }) {
  return (
    <ContextMenuPrimitive.SubTrigger
      className={cn(menuStyles.item, menuStyles.subTrigger, inset && menuStyles.inset, className)}
      {...props}
    >
      {children}
      <ChevronRight className="ml-auto" />
    </ContextMenuPrimitive.SubTrigger>
  );
}

/**
 * Unlike ContextMenuContent, it renders in place, inside the parent menu's element. Wrap it in
 * ContextMenuPortal where that element would clip it.
 */
function ContextMenuSubContent({
  className,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.SubContent>) {
  return (
    <ContextMenuPrimitive.SubContent className={cn(menuStyles.content, className)} {...props} />
  );
}

function ContextMenuContent({
  className,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.Content>) {
  // The portal moves the menu to the end of the body, out of reach of an ancestor's overflow or
  // stacking. The caller's props go to the content, not to the portal.
  return (
    <ContextMenuPrimitive.Portal>
      <ContextMenuPrimitive.Content className={cn(menuStyles.content, className)} {...props} />
    </ContextMenuPrimitive.Portal>
  );
}

function ContextMenuItem({
  className,
  inset,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.Item> & { inset?: boolean }) {
  return (
    <ContextMenuPrimitive.Item
      className={cn(menuStyles.item, inset && menuStyles.inset, className)}
      {...props}
    />
  );
}

/**
 * The caller owns the state through checked and onCheckedChange.
 */
function ContextMenuCheckboxItem({
  className,
  children,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.CheckboxItem>) {
  // The span around the indicator is rendered even when the item is unchecked, while Radix mounts
  // the tick inside it only when checked.
  return (
    <ContextMenuPrimitive.CheckboxItem className={cn(menuStyles.markedItem, className)} {...props}>
      <span className={menuStyles.mark}>
        <ContextMenuPrimitive.ItemIndicator>
          <Check className="size-4" />
        </ContextMenuPrimitive.ItemIndicator>
      </span>
      {children}
    </ContextMenuPrimitive.CheckboxItem>
  );
}

/**
 * Must sit in a ContextMenuRadioGroup, which compares its value with this item's value to decide
 * whether the dot is shown.
 */
function ContextMenuRadioItem({
  className,
  children,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.RadioItem>) {
  return (
    <ContextMenuPrimitive.RadioItem className={cn(menuStyles.markedItem, className)} {...props}>
      <span className={menuStyles.mark}>
        <ContextMenuPrimitive.ItemIndicator>
          <Circle className="size-2 fill-current" />
        </ContextMenuPrimitive.ItemIndicator>
      </span>
      {children}
    </ContextMenuPrimitive.RadioItem>
  );
}

/**
 * A heading that takes no focus and cannot be chosen; give it inset when the items below it have
 * it.
 */
function ContextMenuLabel({
  className,
  inset,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.Label> & { inset?: boolean }) {
  return (
    <ContextMenuPrimitive.Label
      className={cn(menuStyles.label, inset && menuStyles.inset, className)}
      {...props}
    />
  );
}

function ContextMenuSeparator({
  className,
  ...props
}: ComponentProps<typeof ContextMenuPrimitive.Separator>) {
  return (
    <ContextMenuPrimitive.Separator className={cn(menuStyles.separator, className)} {...props} />
  );
}

/**
 * Display only: the key itself has to be handled elsewhere.
 */
function ContextMenuShortcut({ className, ...props }: ComponentProps<"span">) {
  return <span className={cn(menuStyles.shortcut, className)} {...props} />;
}

export {
  ContextMenu,
  ContextMenuTrigger,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuCheckboxItem,
  ContextMenuRadioItem,
  ContextMenuLabel,
  ContextMenuSeparator,
  ContextMenuShortcut,
  ContextMenuGroup,
  ContextMenuPortal,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuRadioGroup,
};
