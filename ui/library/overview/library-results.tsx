import { LibraryBig, Search } from "lucide-react";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { usePrompts } from "#ui/shared/library/use-prompts.ts";
import { useCustomThemes } from "#ui/shared/themes/use-themes.ts";
import { LibraryGrid } from "../library-grid.tsx";
import { promptItem, searchLibraryItems, themeItem } from "../library-items.ts";
import type { LibraryFilter } from "./library-filter-bar.tsx";

const emptyTexts: Record<LibraryFilter, string> = {
  all: "No items in your library yet.",
  themes: "No themes yet.",
  prompts: "No prompts yet.",
  media: "No media files yet.",
};

/** What the filter and the search leave of the library. */
export function LibraryResults({ filter, search }: { filter: LibraryFilter; search: string }) {
  const { customThemes, isLoading: areThemesLoading } = useCustomThemes();
  const { prompts, isLoading: arePromptsLoading } = usePrompts();
  if (areThemesLoading || arePromptsLoading) return <Spinner className="mx-auto my-6 block" />;

  const shows = (kind: LibraryFilter) => filter === "all" || filter === kind;
  const items = searchLibraryItems(
    [
      ...(shows("themes") ? customThemes.map(themeItem) : []),
      ...(shows("prompts") ? prompts.map(promptItem) : []),
    ],
    search,
  );
  if (items.length > 0) return <LibraryGrid items={items} />;
  if (search) return <EmptyState icon={<Search />} title="No results found." />;
  return <EmptyState icon={<LibraryBig />} title={emptyTexts[filter]} />;
}
