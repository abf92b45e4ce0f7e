/*
 * Puts a search box over the media folders of the apps, with buttons for generating images in the
 * header. MediaPage holds the search text and whether the creation dialog is open; MediaResults
 * loads the library, filters it and decides between a spinner, the folder cards, a load failure
 * and an empty state. The cards share one library object, through which their images are changed.
 */
import { Image, ImagePlus, Search } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { GenerateImageDialog } from "#ui/shared/image-generation/generate-image-dialog.tsx";
import { useMediaLibrary } from "#ui/base/data/use-media-library.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { RecentImageGenerationsButton } from "../image-jobs/recent-image-generations-button.tsx";
import { LibraryGrid } from "../library-grid.tsx";
import { LibrarySearchBox } from "../library-search-box.tsx";
import { filterMediaApps } from "./filter-media-apps.ts";
import { MediaFolderCard } from "./media-folder-card.tsx";

/**
 * The creation dialog stands outside MediaResults, so it stays mounted when the results change to
 * a spinner or an empty state.
 */
export function MediaPage() {
  const { t } = useTranslator("home");
  // Kept and passed on as typed; the code that filters does its own trimming and case folding.
  const [search, setSearch] = useState("");
  const [isCreating, setCreating] = useState(false);
  return (
    <Page width="full">
      <PageHeader
        title={t("library.media.media")}
        actions={
          <>
            <RecentImageGenerationsButton />
            <Button variant="ink" onClick={() => setCreating(true)}>
              <ImagePlus />
              {t("library.media.generateImage")}
            </Button>
          </>
        }
      />
      <div className="mb-4 flex">
        <LibrarySearchBox
          value={search}
          onChange={setSearch}
          placeholder={t("library.media.searchImages")}
        />
      </div>
      <MediaResults search={search} />
      <GenerateImageDialog open={isCreating} onOpenChange={setCreating} />
    </Page>
  );
}

function MediaResults({ search }: { search: string }) {
  const { t } = useTranslator("home");
  // Called once here and handed to the cards, so a change in one folder marks the tiles of the
  // others as busy too.
  const library = useMediaLibrary();
  if (library.isLoading) return <Spinner className="mx-auto my-6 block" />;
  const folders = filterMediaApps(library.mediaApps, search);
  // Folders come before the error check: if a load fails while earlier data is still there, the
  // matching folders stay on show.
  if (folders.length > 0) {
    return (
      <LibraryGrid>
        {folders.map((folder) => (
          <MediaFolderCard key={folder.appId} folder={folder} library={library} search={search} />
        ))}
      </LibraryGrid>
    );
  }
  // Comes before the empty states, so a failed load is not reported as a library without media.
  if (library.error)
    return (
      <LoadFailure
        title={t("library.media.errorLoadingMedia")}
        error={library.error}
        onRetry={library.refetch}
      />
    );
  if (search) return <EmptyState icon={<Search />} title={t("library.media.noResultsFound")} />;
  // An empty search matches all folders, so nothing left at this point means that there are none.
  return <EmptyState icon={<Image />} title={t("library.media.noMediaFilesYet")} />;
}
