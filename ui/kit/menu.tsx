/*
 * Builds dropdown menus on the Base UI menu: a trigger, a popup in a portal, and the rows that
 * stand in it. `Menu` and `SubMenu` each wrap their children in `MenuPopup`, which sets the place
 * and look of the list and tells whatever is rendered inside it, through a context, that it is in
 * a menu. The plain, check and radio rows share `RowContent` for icon, label, description and
 * shortcut, and add their own Base UI item around it. Open state, focus and keys are left to Base
 * UI; callers get only plain values through the callbacks.
 */
import { Menu as BaseMenu } from "@base-ui/react/menu";
import { ChevronRight } from "lucide-react";
import { createContext, type ReactElement, type ReactNode, useContext } from "react";
import { cn } from "./cn.ts";
import { MenuCheck, menuHint, menuLabel, menuPopup, menuRow } from "./menu-look.tsx";
import { usePopupLandmark } from "./popup-landmark.ts";
import { Shortcut } from "./shortcut.tsx";

interface MenuProps {
  /** The button that opens the menu. */
  trigger: ReactElement;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  className?: string;
  /** `MenuItem` and the other parts of this file. */
  children: ReactNode;
}

export function Menu({
  trigger,
  side = "bottom",
  align = "start",
  open,
  onOpenChange,
  className,
  children,
}: MenuProps) {
  // With `open` undefined, Base UI keeps the open state itself and `onOpenChange` only reports it.
  // Once `open` is given, the caller must store the value that `onOpenChange` hands over, or the
  // menu stays as it was. The wrapper passes on the new state alone, without Base UI's event
  // details.
  return (
    <BaseMenu.Root open={open} onOpenChange={(next) => onOpenChange?.(next)}>
      <BaseMenu.Trigger render={trigger} />
      <MenuPopup side={side} align={align} className={className}>
        {children}
      </MenuPopup>
    </BaseMenu.Root>
  );
}

type MenuPopupProps = Pick<MenuProps, "side" | "align" | "className" | "children"> & {
  sideOffset?: number;
  alignOffset?: number;
};

/**
 * False outside every menu. `MenuPopup` sets it to true for its children, and since React context
 * passes through portals, a popup nested at any depth still reads true.
 */
const IsInMenuContext = createContext(false);

/** The open menu without its trigger: `Menu`, `SubMenu` and `ContextMenu` put it in place. */
export function MenuPopup({ className, children, sideOffset = 4, ...place }: MenuPopupProps) {
  const landmark = usePopupLandmark("menu");
  // A submenu is rendered inside the portal of its menu, and shares that landmark.
  const isSubMenu = useContext(IsInMenuContext);
  // For a submenu the spread value is `false`, which adds no props, so its portal gets neither
  // role nor label. `place` carries `side`, `align` and `alignOffset` to the positioner;
  // `sideOffset` is taken out only to give it the default of 4.
  return (
    <BaseMenu.Portal {...(!isSubMenu && landmark)}>
      <BaseMenu.Positioner
        {...place}
        sideOffset={sideOffset}
        collisionPadding={8}
        className="outline-none"
      >
        <BaseMenu.Popup className={cn(menuPopup, className)}>
          <IsInMenuContext value>{children}</IsInMenuContext>
        </BaseMenu.Popup>
      </BaseMenu.Positioner>
    </BaseMenu.Portal>
  );
}

interface RowProps {
  icon?: ReactNode;
  /** A line under the label. */
  description?: ReactNode;
  /** Such as "mod+shift+t"; the menu shows it, the screen listens for it. */
  shortcut?: string;
  children: ReactNode;
}

/**
 * Returns a fragment, so that its spans are direct children of the row and take part in the row's
 * own layout. `MenuItem` relies on this when it colours `>span:first-child`.
 */
function RowContent({ icon, description, shortcut, children }: RowProps) {
  return (
    <>
      {icon && (
        <span className="flex h-chip items-center text-2 in-data-disabled:text-off">{icon}</span>
      )}
      <span className="min-w-0 flex-1">
        {children}
        {description && <span className={cn("block", menuHint)}>{description}</span>}
      </span>
      {shortcut && <Shortcut keys={shortcut} look="plain" className={cn("pl-4", menuHint)} />}
    </>
  );
}

interface MenuItemProps extends RowProps, Omit<BaseMenu.Item.Props, "className" | "children"> {
  /** Deletes something. Such an item comes last, under a separator. */
  danger?: boolean;
}

export function MenuItem({
  icon,
  description,
  shortcut,
  danger,
  children,
  ...props
}: MenuItemProps) {
  // With a description the row is two lines high, so its parts align to the top instead of the
  // middle. The danger selector reaches the icon's span, which has a colour of its own and would
  // not take the row's; without an icon the first span is the label, which is red already.
  return (
    <BaseMenu.Item
      className={cn(
        menuRow,
        description && "items-start py-1",
        danger && "text-danger [&>span:first-child]:text-danger",
      )}
      {...props}
    >
      <RowContent icon={icon} description={description} shortcut={shortcut}>
        {children}
      </RowContent>
    </BaseMenu.Item>
  );
}

interface MenuCheckItemProps
  extends RowProps, Omit<BaseMenu.CheckboxItem.Props, "className" | "children"> {}

export function MenuCheckItem({
  icon,
  description,
  shortcut,
  children,
  ...props
}: MenuCheckItemProps) {
  return (
    <BaseMenu.CheckboxItem className={cn(menuRow, description && "items-start py-1")} {...props}>
      <MenuCheck />
      <RowContent icon={icon} description={description} shortcut={shortcut}>
        {children}
      </RowContent>
    </BaseMenu.CheckboxItem>
  );
}

interface MenuRadioGroupProps<Value> {
  value: Value;
  onValueChange: (value: Value) => void;
  children: ReactNode;
}

export function MenuRadioGroup<Value>({
  value,
  onValueChange,
  children,
}: MenuRadioGroupProps<Value>) {
  return (
    <BaseMenu.RadioGroup value={value} onValueChange={(next: Value) => onValueChange(next)}>
      {children}
    </BaseMenu.RadioGroup>
  );
}

interface MenuRadioItemProps
  extends RowProps, Omit<BaseMenu.RadioItem.Props, "className" | "children"> {}

/** Choosing closes the menu, unlike a check item. */
export function MenuRadioItem({
  icon,
  description,
  shortcut,
  children,
  ...props
}: MenuRadioItemProps) {
  // `closeOnClick` stands before the spread, so a caller can pass `closeOnClick={false}` to keep
  // the menu open after a choice.
  return (
    <BaseMenu.RadioItem
      closeOnClick
      className={cn(menuRow, description && "items-start py-1")}
      {...props}
    >
      <MenuCheck />
      <RowContent icon={icon} description={description} shortcut={shortcut}>
        {children}
      </RowContent>
    </BaseMenu.RadioItem>
  );
}

interface SubMenuProps extends Omit<RowProps, "children" | "shortcut"> {
  label: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

export function SubMenu({ label, icon, description, disabled, children }: SubMenuProps) {
  // This `MenuPopup` is rendered among the children of the outer one, so it finds the context true
  // and adds no second landmark. It opens to the right with a gap of 2 in place of the usual 4,
  // and the offset of -5 shifts it along the trigger's edge, against the start.
  return (
    <BaseMenu.SubmenuRoot disabled={disabled}>
      <BaseMenu.SubmenuTrigger className={cn(menuRow, description && "items-start py-1")}>
        <RowContent icon={icon} description={description}>
          {label}
        </RowContent>
        <ChevronRight className="self-center text-3 icon-12" />
      </BaseMenu.SubmenuTrigger>
      <MenuPopup side="right" align="start" sideOffset={2} alignOffset={-5}>
        {children}
      </MenuPopup>
    </BaseMenu.SubmenuRoot>
  );
}

export function MenuSeparator() {
  return <BaseMenu.Separator className="-mx-1 my-1 border-t border-line" />;
}

/** A heading over the items that follow it. */
export function MenuLabel({ children }: { children: ReactNode }) {
  return <div className={menuLabel}>{children}</div>;
}
