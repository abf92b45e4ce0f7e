/*
 * Shows a command dialog whose entries are filtered and ordered by `findMatches`, and toggles it
 * by keyboard. It keeps no state: text, entries and open state belong to the caller, who may
 * replace the entries while the user types. Each match is drawn with its title and, where the
 * content holds the word, the text around it.
 */
import { useEffect, useEffectEvent } from "react";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { CommandDialog, CommandGroup, CommandItem } from "#ui/kit/command-list.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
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
  const { t } = useTranslator("home");
  // An effect event reads `open` and `onOpenChange` of the latest render, so the listener need not
  // be added again whenever they change.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (shortcutKey(event) !== "k" || !(event.metaKey || event.ctrlKey)) return;
    // Keeps the browser from using the same keys for itself.
    event.preventDefault();
    onOpenChange(!open);
  });
  useEffect(() => {
    // The listener sits on the whole window, so two mounted dialogs would both answer the keys
    // unless one of them is disabled.
    if (disableShortcut) return undefined;
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, [disableShortcut]);

  // Matches are worked out only while the dialog is open. The id serves as value because titles
  // may repeat. A snippet without a match is left out, as the title alone explains the hit.
  return (
    <CommandDialog
      open={open}
      onOpenChange={onOpenChange}
      label={t("navigation.search.commandPalette")}
      placeholder={placeholder}
      search={typed}
      onSearchChange={onTypedChange}
      // The items come chosen and in order.
      score={() => 1}
      empty={isSearching ? t("navigation.search.searching") : t("navigation.search.noResultsFound")}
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
