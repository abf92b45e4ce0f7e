import { Dialog as BaseDialog } from "@base-ui/react/dialog";
import { Command } from "cmdk";
import { Search } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { dialogBackdrop, dialogPopup, isSecondClick, useReturnFocus } from "./dialog.tsx";
import { Shortcut } from "./shortcut.tsx";

interface CommandListProps {
  /** Names the list for screen readers. */
  label: string;
  placeholder?: string;
  search?: string;
  onSearchChange?: (search: string) => void;
  /** Shown when no item is left. */
  empty?: ReactNode;
  /** Rates an item against the typed text: 0 hides it, higher scores come first. */
  score?: (value: string, search: string, keywords?: string[]) => number;
  className?: string;
  /** `CommandItem`s, loose or in `CommandGroup`s. */
  children: ReactNode;
}

/** A search field over a list that the arrow keys walk while one types. */
export function CommandList({
  label,
  placeholder,
  search,
  onSearchChange,
  empty,
  score,
  className,
  children,
}: CommandListProps) {
  return (
    <Command label={label} filter={score} loop className={cn("flex min-h-0 flex-col", className)}>
      <div className="flex h-tall shrink-0 items-center gap-2 border-b px-3">
        <Search className="text-3" />
        <Command.Input
          ref={selectText}
          value={search}
          onValueChange={onSearchChange}
          placeholder={placeholder}
          className="h-full min-w-0 flex-1 text-read outline-none"
        />
      </div>
      {empty && <Command.Empty className="px-2 py-6 text-center text-2">{empty}</Command.Empty>}
      {/* Without items, neither the list nor the headings of its groups are shown. */}
      <Command.List
        label={label}
        className="max-h-md min-h-0 scroll-py-1 overflow-y-auto p-1 not-has-[[cmdk-item]]:hidden"
      >
        {children}
      </Command.List>
    </Command>
  );
}

/** What was typed when the list last showed gives way to the first key. */
const selectText = (input: HTMLInputElement | null) => input?.select();

interface CommandItemProps {
  /** What the typed text is compared with; unique in its list. */
  value: string;
  keywords?: string[];
  onSelect: () => void;
  icon?: ReactNode;
  description?: ReactNode;
  shortcut?: string;
  disabled?: boolean;
  children: ReactNode;
}

export function CommandItem({ icon, description, shortcut, children, ...props }: CommandItemProps) {
  return (
    <Command.Item
      className="group flex min-h-control items-start gap-2 rounded-2 px-2 py-1 icon-14 select-none data-[disabled=true]:text-off data-[selected=true]:bg-select"
      {...props}
    >
      {icon && <span className="flex h-chip items-center text-2">{icon}</span>}
      <span className="min-w-0 flex-1">
        <span className="own-direction block truncate">{children}</span>
        {description && (
          <span className="own-direction line-clamp-2 text-small text-3 group-data-[selected=true]:text-2">
            {description}
          </span>
        )}
      </span>
      {shortcut && (
        <Shortcut
          keys={shortcut}
          look="plain"
          className="text-small leading-chip text-3 group-data-[selected=true]:text-2"
        />
      )}
    </Command.Item>
  );
}

export function CommandGroup({ heading, children }: { heading: ReactNode; children: ReactNode }) {
  return (
    <Command.Group
      heading={heading}
      className="[&>[cmdk-group-heading]]:px-2 [&>[cmdk-group-heading]]:py-1 [&>[cmdk-group-heading]]:text-small [&>[cmdk-group-heading]]:text-3"
    >
      {children}
    </Command.Group>
  );
}

interface CommandDialogProps extends CommandListProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** The command list over the whole window. */
export function CommandDialog({ open, onOpenChange, ...list }: CommandDialogProps) {
  const returnFocus = useReturnFocus(open);
  return (
    <BaseDialog.Root
      open={open}
      onOpenChange={(next, details) => {
        if (isSecondClick(details)) details.cancel();
        else onOpenChange(next);
      }}
    >
      <BaseDialog.Portal>
        <BaseDialog.Backdrop className={dialogBackdrop} />
        <BaseDialog.Viewport className="fixed inset-0 flex justify-center px-4 pt-[10%] pb-4">
          <BaseDialog.Popup
            {...returnFocus}
            aria-label={list.label}
            className={cn(dialogPopup, "max-h-full max-w-xl self-start overflow-hidden")}
          >
            <CommandList {...list} />
          </BaseDialog.Popup>
        </BaseDialog.Viewport>
      </BaseDialog.Portal>
    </BaseDialog.Root>
  );
}
