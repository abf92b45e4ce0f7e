/*
 * A small search box that floats over the terminal and passes what is typed to the emulator's
 * search. It keeps neither the text nor the matches itself: typing sends the new text, and Enter
 * reads the field again to step through the matches.
 */
import { Search, X } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { Emulator } from "./emulator.ts";

interface TerminalSearchProps {
  /**
   * Taken from the emulator's own method, so a change to its search modes shows up here as a type
   * error.
   */
  onFind: Emulator["find"];
  onClose: () => void;
}

export function TerminalSearch({ onFind, onClose }: TerminalSearchProps) {
  const { t } = useTranslator("chat");
  return (
    <div className="absolute top-2 right-4 flex max-w-[calc(100%-1.5rem)] items-center gap-1 rounded-3 border border-line-2 bg-raised p-1 shadow-menu">
      <TextField
        autoFocus
        type="text"
        role="searchbox"
        edge="quiet"
        className="min-w-0"
        icon={<Search />}
        placeholder={t("terminal.searchPlaceholder")}
        aria-label={t("terminal.searchPlaceholder")}
        onValueChange={(text) => onFind(text, "as-typed")}
        onKeyDown={({ key, shiftKey, currentTarget }) => {
          // Enter steps forward and Shift+Enter backward, with the text as it stands in the field.
          if (key === "Enter") onFind(currentTarget.value, shiftKey ? "previous" : "next");
          if (key === "Escape") onClose();
        }}
      />
      <IconButton size="sm" label={t("terminal.closeSearch")} onClick={onClose}>
        <X />
      </IconButton>
    </div>
  );
}
