/*
 * Loads themes, prompts and media and shows what the filter and the search leave of them. Themes
 * and prompts become items of one sorted list, while media folders are filtered separately and
 * drawn as cards of their own in the same grid. If nothing is left, the media error, the search
 * text and the filter decide, in that order, which message appears.
 */
import { LibraryBig, Search } from "lucide-react";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useMediaLibrary } from "#ui/base/data/use-media-library.ts";
import { usePrompts } from "#ui/base/data/use-prompts.ts";
import { useCustomThemes } from "#ui/base/data/use-themes.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { LibraryGrid } from "../library-grid.tsx";
import { promptItem, searchLibraryItems, themeItem } from "../library-items.ts";
import { filterMediaApps } from "../media/filter-media-apps.ts";
import { MediaFolderCard } from "../media/media-folder-card.tsx";
import type { LibraryFilter } from "./library-filter-bar.tsx";

/**
 * The Record type demands a text for each filter, so a new filter cannot be forgotten here. The
 * phrases are translated at render, where t is available.
 */
const emptyTexts: Record<LibraryFilter, Phrase> = {
  all: phrase("home:library.overview.noItemsInLibrary"),
  themes: phrase("home:library.overview.noThemesYet"),
  prompts: phrase("home:library.overview.noPromptsYet"),
  media: phrase("home:library.overview.noMediaFilesYet"),
};

/** What the filter and the search leave of the library. */
export function LibraryResults({ filter, search }: { filter: LibraryFilter; search: string }) {
  const { t } = useTranslator("home");
  const { customThemes, isLoading: areThemesLoading } = useCustomThemes();
  const { prompts, isLoading: arePromptsLoading } = usePrompts();
  const media = useMediaLibrary();
  // Waits for all three lists, even those the filter hides, so the grid does not fill in parts and
  // a change of filter finds its data loaded.
  if (areThemesLoading || arePromptsLoading || media.isLoading)
    return <Spinner className="mx-auto my-6 block" />;

  const shows = (kind: LibraryFilter) => filter === "all" || filter === kind;
  // Both kinds are joined before the sort, so they mix by update time: a prompt changed after a
  // theme comes before it. On equal times themes come first, as they do in the input.
  const items = searchLibraryItems(
    [
      ...(shows("themes") ? customThemes.map(themeItem) : []),
      ...(shows("prompts") ? prompts.map(promptItem) : []),
    ],
    search,
  );
  // Folders take no part in that sort; they keep the order of the media list.
  const folders = shows("media") ? filterMediaApps(media.mediaApps, search) : [];
  if (items.length + folders.length > 0) {
    return (
      <LibraryGrid items={items}>
        {folders.map((folder) => (
          <MediaFolderCard key={folder.appId} folder={folder} library={media} search={search} />
        ))}
      </LibraryGrid>
    );
  }
  // Prompts and themes report a failure in a toast; the media list has none.
  if (media.error && shows("media"))
    return (
      <LoadFailure
        title={t("library.overview.errorLoadingMedia")}
        error={media.error}
        onRetry={media.refetch}
      />
    );
  if (search) return <EmptyState icon={<Search />} title={t("library.overview.noResultsFound")} />;
  // An empty search removes nothing, so here the chosen kind itself has no entries, and the text
  // names that kind.
  return <EmptyState icon={<LibraryBig />} title={t(emptyTexts[filter])} />;
}
