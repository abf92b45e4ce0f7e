/** What the dropdown menu, the context menu and the menubar have in common. */
export const menuStyles = {
  content:
    "z-50 min-w-[8rem] overflow-hidden rounded-md border bg-popover p-1 text-popover-foreground shadow-md data-[state=open]:animate-in data-[state=closed]:animate-out data-[state=closed]:fade-out-0 data-[state=open]:fade-in-0 data-[state=closed]:zoom-out-95 data-[state=open]:zoom-in-95 data-[side=bottom]:slide-in-from-top-2 data-[side=left]:slide-in-from-right-2 data-[side=right]:slide-in-from-left-2 data-[side=top]:slide-in-from-bottom-2",
  item: "relative flex cursor-default select-none items-center gap-2 rounded-sm px-2 py-1.5 text-sm outline-none focus:bg-accent focus:text-accent-foreground data-[disabled]:pointer-events-none data-[disabled]:opacity-50 [&>svg]:size-4 [&>svg]:shrink-0",
  /** For an item with a mark before its text. */
  markedItem:
    "relative flex cursor-default select-none items-center rounded-sm py-1.5 pl-8 pr-2 text-sm outline-none focus:bg-accent focus:text-accent-foreground data-[disabled]:pointer-events-none data-[disabled]:opacity-50",
  mark: "absolute left-2 flex size-3.5 items-center justify-center",
  subTrigger: "data-[state=open]:bg-accent data-[state=open]:text-accent-foreground",
  label: "px-2 py-1.5 text-sm font-semibold",
  separator: "-mx-1 my-1 h-px bg-muted",
  shortcut: "ml-auto text-xs tracking-widest text-muted-foreground",
  /** Lines a text up with those of marked items. */
  inset: "pl-8",
};
