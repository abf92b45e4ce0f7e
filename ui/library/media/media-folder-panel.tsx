/*
 * Shows one folder as a region with a header, a list of tiles and, when the files exceed one page,
 * a footer for turning pages. The search text is deferred, passed through anyCase and matched
 * against the file names; the files left give the page count. The page held in state is checked
 * against the search and that count during render, so it follows both without an effect. What a
 * tile looks like and can do is left to the caller's function.
 */
import { ArrowLeft, FolderOpen } from "lucide-react";
import { type ReactNode, startTransition, useDeferredValue, useState } from "react";
import { anyCase } from "#bridge/shared/any-case.ts";
import type { AppMedia, MediaFile } from "#bridge/contracts/media.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * With 48 to a page, 48 files need no footer and 49 make two pages.
 */
const mediaPageSize = 48;

/**
 * Defined outside the component to keep its identity: React calls a new ref callback again, so an
 * inline one would pull the focus back here on later renders. On unmount it gets null.
 */
const takeFocus = (button: HTMLElement | null) => button?.focus({ preventScroll: true });

interface MediaFolderPanelProps {
  folder: AppMedia;
  search: string;
  onClose: () => void;
  /** Renders the tile of a file. */
  children: (file: MediaFile) => ReactNode;
}

/** The files of a folder that the search leaves, page by page. */
export function MediaFolderPanel({ folder, onClose, children, ...props }: MediaFolderPanelProps) {
  const { t } = useTranslator("home");
  // Deferring lets the typed text appear before the tiles are filtered and rendered again. Blanks
  // are kept, so "fox " does not find "fox.1.png".
  const search = anyCase(useDeferredValue(props.search));
  const files = folder.files.filter(({ fileName }) => anyCase(fileName).includes(search));
  // An empty list still has one page, so the page number never drops to 0.
  const pageCount = Math.max(1, Math.ceil(files.length / mediaPageSize));

  // The page is stored with the search it was chosen under, and means nothing for another search.
  const [chosen, setChosen] = useState({ search, page: 1 });
  // A new search starts at page 1. If 49 files shrink to 48 while page 2 is open, pageCount
  // becomes 1 and Math.min(2, 1) gives page 1.
  const page = chosen.search === search ? Math.min(chosen.page, pageCount) : 1;
  // Storing the corrected page makes the old one forgotten, so it does not come back when an
  // earlier search is restored. Setting state during render makes React render again at once; the
  // condition is then false, which ends the loop.
  if (chosen.search !== search || chosen.page !== page) setChosen({ search, page });
  // As a transition, the present page stays usable while the next tiles render. The range is not
  // checked here: the buttons are disabled at both ends.
  const turnTo = (next: number) => startTransition(() => setChosen({ search, page: next }));

  // Page 2 starts at index 48; with 49 files the slice holds one, and the footer reads 49–49 of
  // 49.
  const first = (page - 1) * mediaPageSize;
  const shown = files.slice(first, first + mediaPageSize);
  // The list uses the results of children directly, so the caller has to put a key on what it
  // returns.
  return (
    <Card role="region" aria-label={folder.appName} className="col-span-full">
      <header className="flex h-bar items-center gap-2 border-b pr-3 pl-1.5">
        <IconButton
          ref={takeFocus}
          size="sm"
          label={t("library.media.backFolders")}
          onClick={onClose}
        >
          <ArrowLeft />
        </IconButton>
        <FolderOpen className="shrink-0 text-2" />
        <h2 className="own-direction truncate font-semibold">{folder.appName}</h2>
        <span className="shrink-0 text-small text-2">
          ({t("library.media.fileCount", { count: files.length })})
        </span>
      </header>
      {shown.length > 0 ? (
        <ul className="flex flex-wrap gap-3 p-3">{shown.map(children)}</ul>
      ) : (
        <p className="p-3 text-2">
          {search ? t("library.media.noFilesMatchSearch") : t("library.media.noMediaFilesFound")}
        </p>
      )}
      {pageCount > 1 && (
        <footer className="flex h-bar items-center gap-2 border-t px-3 text-small text-2">
          <span className="mr-auto">
            {t("library.media.showingOf", {
              first: first + 1,
              last: first + shown.length,
              all: files.length,
            })}
          </span>
          <Button
            size="sm"
            aria-label={t("library.media.previousMediaPage")}
            disabled={page === 1}
            onClick={() => turnTo(page - 1)}
          >
            {t("library.media.previous")}
          </Button>
          <span>{t("library.media.pageOf", { page, pageCount })}</span>
          <Button
            size="sm"
            aria-label={t("library.media.nextMediaPage")}
            disabled={page === pageCount}
            onClick={() => turnTo(page + 1)}
          >
            {t("library.media.next")}
          </Button>
        </footer>
      )}
    </Card>
  );
}
