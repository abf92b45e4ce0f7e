/*
 * Builds a desktop-style menu bar from the Radix parts, sharing its menu looks with the dropdown
 * menu through menuStyles. Menubar is the bar and tracks which menu is open; each MenubarMenu
 * inside it pairs a MenubarTrigger with a MenubarContent. Items, marked items and submenus go
 * inside the content. A change to menuStyles therefore shows here and in the other menus too.
 */
import type { ComponentProps } from "react";
import { Check, ChevronRight, Circle } from "lucide-react";
import { Menubar as MenubarPrimitive } from "radix-ui";
import { menuStyles } from "@/components/ui/menu-styles";
import { cn } from "@/lib/utils";

const MenubarMenu = MenubarPrimitive.Menu;
const MenubarGroup = MenubarPrimitive.Group;
const MenubarPortal = MenubarPrimitive.Portal;
const MenubarSub = MenubarPrimitive.Sub;
const MenubarRadioGroup = MenubarPrimitive.RadioGroup;

function Menubar({ className, ...props }: ComponentProps<typeof MenubarPrimitive.Root>) {
  return (
    <MenubarPrimitive.Root
      className={cn(
        "flex h-10 items-center space-x-1 rounded-md border bg-background p-1",
        className,
      )}
      {...props}
    />
  );
}

/**
 * The data-[state=open] classes repeat the focus colours, so the trigger stays highlighted after
 * focus has moved into its open menu.
 */
function MenubarTrigger({ className, ...props }: ComponentProps<typeof MenubarPrimitive.Trigger>) {
  return (
    <MenubarPrimitive.Trigger
      className={cn(
        "flex cursor-default select-none items-center rounded-sm px-3 py-1.5 text-sm font-medium outline-none focus:bg-accent focus:text-accent-foreground data-[state=open]:bg-accent data-[state=open]:text-accent-foreground",
        className,
      )}
      {...props}
    />
  );
}

/**
 * The item style sizes direct svg children, which covers the chevron as well as icons passed by
 * the caller. ml-auto puts the chevron at the far edge.
 */
function MenubarSubTrigger({
  className,
  inset,
  children,
  ...props
}: ComponentProps<typeof MenubarPrimitive.SubTrigger> & { inset?: boolean }) {
  return (
    <MenubarPrimitive.SubTrigger
      className={cn(menuStyles.item, menuStyles.subTrigger, inset && menuStyles.inset, className)}
      {...props}
    >
      {children}
      <ChevronRight className="ml-auto" />
    </MenubarPrimitive.SubTrigger>
  );
}

/**
 * Renders in place, without a portal; a caller can wrap it in MenubarPortal to move it out of the
 * parent menu.
 */
function MenubarSubContent({
  className,
  ...props
}: ComponentProps<typeof MenubarPrimitive.SubContent>) {
  return <MenubarPrimitive.SubContent className={cn(menuStyles.content, className)} {...props} />;
}

/**
 * The three placement defaults are overridable and must be passed on by name, since destructuring
 * removed them from props. An alignOffset of -4 starts the menu 4 px before its trigger, which
 * equals the bar's p-1 padding at a 16px root font, and sideOffset leaves 8 px between trigger and
 * menu.
 */
function MenubarContent({
  className,
  align = "start",
  alignOffset = -4,
  sideOffset = 8,
  ...props
}: ComponentProps<typeof MenubarPrimitive.Content>) {
  return (
    <MenubarPrimitive.Portal>
      <MenubarPrimitive.Content
        align={align}
        alignOffset={alignOffset}
        sideOffset={sideOffset}
        className={cn(menuStyles.content, className)}
        {...props}
      />
    </MenubarPrimitive.Portal>
  );
}

function MenubarItem({
  className,
  inset,
  ...props
}: ComponentProps<typeof MenubarPrimitive.Item> & { inset?: boolean }) {
  return (
    <MenubarPrimitive.Item
      className={cn(menuStyles.item, inset && menuStyles.inset, className)}
      {...props}
    />
  );
}

/**
 * The mark's span is always rendered and positioned absolutely, while the tick inside appears only
 * when the item is checked. The left padding of markedItem keeps the text clear of it in both
 * states.
 */
function MenubarCheckboxItem({
  className,
  children,
  ...props
}: ComponentProps<typeof MenubarPrimitive.CheckboxItem>) {
  return (
    <MenubarPrimitive.CheckboxItem className={cn(menuStyles.markedItem, className)} {...props}>
      <span className={menuStyles.mark}>
        <MenubarPrimitive.ItemIndicator>
          <Check className="size-4" />
        </MenubarPrimitive.ItemIndicator>
      </span>
      {children}
    </MenubarPrimitive.CheckboxItem>
  );
}

/**
 * Belongs inside a MenubarRadioGroup, whose value decides which item shows its dot.
 */
function MenubarRadioItem({
  className,
  children,
  ...props
}: ComponentProps<typeof MenubarPrimitive.RadioItem>) {
  return (
    <MenubarPrimitive.RadioItem className={cn(menuStyles.markedItem, className)} {...props}>
      <span className={menuStyles.mark}>
        <MenubarPrimitive.ItemIndicator>
          <Circle className="size-2 fill-current" />
        </MenubarPrimitive.ItemIndicator>
      </span>
      {children}
    </MenubarPrimitive.RadioItem>
  );
}

/**
 * Set inset when the label heads marked items: its pl-8 matches their left padding, so the texts
 * line up.
 */
function MenubarLabel({
  className,
  inset,
  ...props
}: ComponentProps<typeof MenubarPrimitive.Label> & { inset?: boolean }) {
  return (
    <MenubarPrimitive.Label
      className={cn(menuStyles.label, inset && menuStyles.inset, className)}
      {...props}
    />
  );
}

function MenubarSeparator({
  className,
  ...props
}: ComponentProps<typeof MenubarPrimitive.Separator>) {
  return <MenubarPrimitive.Separator className={cn(menuStyles.separator, className)} {...props} />;
}

function MenubarShortcut({ className, ...props }: ComponentProps<"span">) {
  return <span className={cn(menuStyles.shortcut, className)} {...props} />;
}

export {
  Menubar,
  MenubarMenu,
  MenubarTrigger,
  MenubarContent,
  MenubarItem,
  MenubarCheckboxItem,
  MenubarRadioItem,
  MenubarLabel,
  MenubarSeparator,
  MenubarShortcut,
  MenubarGroup,
  MenubarPortal,
  MenubarSub,
  MenubarSubContent,
  MenubarSubTrigger,
  MenubarRadioGroup,
};
