import { useEffect, useEffectEvent } from "react";
import { CommandDialog, CommandGroup, CommandItem } from "#ui/kit/command-list.tsx";
import { findMatches, type SearchEntry } from "./find-matches.ts";

interface SearchDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  placeholder: string;
  heading: string;
  typed: string;
  onTypedChange: (typed: string) => void;
  /** The entries are not yet those of what was typed. */
  isSearching: boolean;
  entries: readonly SearchEntry[];
  onSelect: (id: number) => void;
  /** Leaves the keys to someone else. */
  disableShortcut?: boolean;
}

/** Finds one of many things by what the user remembers. Ctrl or Cmd with K opens and closes it. */
export function SearchDialog({
  open,
  onOpenChange,
  placeholder,
  heading,
  typed,
  onTypedChange,
  isSearching,
  entries,
  onSelect,
  disableShortcut = false,
}: SearchDialogProps) {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key.toLowerCase() !== "k" || !(event.metaKey || event.ctrlKey)) return;
    event.preventDefault();
    onOpenChange(!open);
  });
  useEffect(() => {
    if (disableShortcut) return undefined;
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, [disableShortcut]);

  return (
    <CommandDialog
      open={open}
      onOpenChange={onOpenChange}
      label="Command Palette"
      placeholder={placeholder}
      search={typed}
      onSearchChange={onTypedChange}
      // The items come chosen and in order.
      score={() => 1}
      empty={isSearching ? "Searching..." : "No results found."}
    >
      <CommandGroup heading={heading}>
        {open &&
          findMatches(entries, typed).map(({ id, title, snippet }) => (
            <CommandItem
              key={id}
              value={String(id)}
              description={
                snippet?.match && (
                  <>
                    {snippet.before}
                    <u className="font-medium text-1">{snippet.match}</u>
                    {snippet.after}
                  </>
                )
              }
              onSelect={() => onSelect(id)}
            >
              {title}
            </CommandItem>
          ))}
      </CommandGroup>
    </CommandDialog>
  );
}
