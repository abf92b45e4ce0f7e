/*
 * Defines the filters of the library, reads one from an unknown value and draws a button for
 * switching to each. The active filter is held by the caller.
 */
import { Button } from "#ui/kit/button.tsx";
import { libraryNavItems } from "#ui/shell/sidebar/library-nav-items.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The buttons follow this order. Each name must also be the id of an item in libraryNavItems;
 * without one, the filter would get no button.
 */
const libraryFilters = ["all", "themes", "prompts", "media"] as const;
export type LibraryFilter = (typeof libraryFilters)[number];

/** Anything that names no filter means "all". */
export function parseLibraryFilter(value: unknown): LibraryFilter {
  // The comparison is strict: "media" is found, while null from an absent parameter and "Media"
  // both give "all". Returning the entry found gives the right type without a cast.
  return libraryFilters.find((filter) => filter === value) ?? "all";
}

// A filter has the label and the icon of its page in the sidebar.
const buttons = libraryFilters.flatMap((filter) =>
  libraryNavItems.filter(({ id }) => id === filter).map((item) => ({ ...item, filter })),
);

interface LibraryFilterBarProps {
  active: LibraryFilter;
  onChange: (filter: LibraryFilter) => void;
}

export function LibraryFilterBar({ active, onChange }: LibraryFilterBarProps) {
  const { t } = useTranslator("home");
  return (
    <div role="group" aria-label={t("library.overview.libraryFilters")} className="flex gap-1">
      {buttons.map(({ filter, label, Icon }) => (
        <Button
          key={filter}
          variant="ghost"
          aria-pressed={filter === active}
          onClick={() => onChange(filter)}
        >
          <Icon />
          {t(label)}
        </Button>
      ))}
    </div>
  );
}
