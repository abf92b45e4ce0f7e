/*
 * Lets the user narrow the console by level, type and source, reset the filters or clear the log.
 * It holds no state: each choice is handed up as a complete new set of filters and comes back
 * through the props.
 */
import { ListFilter, Trash2, X } from "lucide-react";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { type ConsoleFilters, noFilters } from "./filters.ts";

/**
 * The value is what an entry's level is compared with, and the text is the end of a translation
 * key. "as const" keeps both as literal types, so a chosen value fits ConsoleFilters.
 */
const levels = [
  { value: "all", text: "allLevels" },
  { value: "info", text: "info" },
  { value: "warn", text: "warn" },
  { value: "error", text: "error" },
] as const;

/**
 * Here the two can differ in spelling: the value "edge-function" has the text "edgeFunction". The
 * value "all" is not a type of entry; it lets every type pass.
 */
const types = [
  { value: "all", text: "allTypes" },
  { value: "server", text: "server" },
  { value: "client", text: "client" },
  { value: "edge-function", text: "edgeFunction" },
  { value: "network-requests", text: "networkRequests" },
] as const;

type Option = (typeof levels | typeof types)[number];

interface ConsoleFilterBarProps {
  filters: ConsoleFilters;
  onFiltersChange(filters: ConsoleFilters): void;
  /**
   * When empty, the menu of sources is not shown.
   */
  sources: readonly string[];
  /**
   * The number of entries left after filtering, not of all that were logged.
   */
  shownCount: number;
  onClearLogs(): void;
}

export function ConsoleFilterBar({
  filters,
  onFiltersChange,
  sources,
  shownCount,
  onClearLogs,
}: ConsoleFilterBarProps) {
  const { t } = useTranslator("home");
  // Turns the text "allLevels" into the key "preview.consoleFilters.allLevels".
  const label = ({ text }: Option) => t(`preview.consoleFilters.${text}`);
  // The reset button compares by content, since going from "error" back to "all" by hand makes a
  // new object equal to noFilters. It also remains when the log is cleared while a source is
  // chosen: the source menu goes, but that filter still applies.
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-2 border-b px-3 py-1">
      <ListFilter className="text-2" />
      <Select
        aria-label={t("preview.security_panel.level")}
        value={filters.level}
        onValueChange={(level) => onFiltersChange({ ...filters, level })}
        options={levels.map((option) => ({ value: option.value, label: label(option) }))}
        className="w-auto"
      />
      <Select
        aria-label={t("preview.console.type")}
        value={filters.type}
        onValueChange={(type) => onFiltersChange({ ...filters, type })}
        options={types.map((option) => ({ value: option.value, label: label(option) }))}
        className="w-auto"
      />
      {sources.length > 0 && (
        <Select
          aria-label={t("preview.console.source")}
          value={filters.source}
          onValueChange={(source) => onFiltersChange({ ...filters, source })}
          options={[
            { value: "", label: t("preview.consoleFilters.allSources") },
            ...sources.map((source) => ({ value: source, label: source })),
          ]}
          className="w-auto max-w-menu"
        />
      )}
      {!deepEqual(filters, noFilters) && (
        <Button variant="ghost" size="sm" onClick={() => onFiltersChange(noFilters)}>
          <X />
          {t("preview.consoleFilters.clearFilters")}
        </Button>
      )}
      <IconButton
        size="sm"
        label={t("preview.consoleFilters.clearLogs")}
        data-testid="clear-logs-button"
        onClick={onClearLogs}
      >
        <Trash2 />
      </IconButton>
      <span className="ml-auto text-small text-3">
        {t("preview.consoleFilters.logCount", { count: shownCount })}
      </span>
    </div>
  );
}
