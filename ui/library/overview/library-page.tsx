/*
 * Shows themes, prompts and media folders on one page, with a search box and filter buttons above
 * them. The page holds the filter and the search text and passes both to LibraryResults, which
 * loads and selects the content. It also holds the open state of the theme and image dialogs,
 * which the menu in the header sets.
 */
import { useLocation } from "@tanstack/react-router";
import { useState } from "react";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { GenerateImageDialog } from "#ui/shared/image-generation/generate-image-dialog.tsx";
import { CustomThemeDialog } from "#ui/shared/themes/custom-theme-dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { RecentImageGenerationsButton } from "../image-jobs/recent-image-generations-button.tsx";
import { LibrarySearchBox } from "../library-search-box.tsx";
import { PromptEditorDialog } from "../prompts/prompt-editor-dialog.tsx";
import { useAddPromptDeepLink } from "../prompts/use-add-prompt-deep-link.ts";
import { LibraryFilterBar, parseLibraryFilter } from "./library-filter-bar.tsx";
import { LibraryNewMenu } from "./library-new-menu.tsx";
import { LibraryResults } from "./library-results.tsx";

/** Everything in the library under one search. The address chooses only the first filter. */
export function LibraryPage() {
  const { t } = useTranslator("home");
  // Selecting just the query string spares the page a render when another part of the location
  // changes.
  const query = useLocation({ select: ({ searchStr }) => searchStr });
  // "?filter=media" starts with the media; without the parameter, get returns null and the filter
  // is "all". Later values of this argument are ignored by useState.
  const [filter, setFilter] = useState(
    parseLibraryFilter(new URLSearchParams(query).get("filter")),
  );
  // Held beside the filter, so switching between filters keeps the text.
  const [search, setSearch] = useState("");
  const [isCreatingTheme, setCreatingTheme] = useState(false);
  const [isCreatingImage, setCreatingImage] = useState(false);
  // The same object is spread into the prompt dialog and opened from the menu, so both work on one
  // state.
  const promptDialog = useAddPromptDeepLink();
  // The dialogs stand beside LibraryResults, so they stay mounted while it changes between
  // spinner, grid and empty state.
  return (
    <Page width="full">
      <PageHeader
        title={t("library.overview.library")}
        actions={
          <>
            <RecentImageGenerationsButton />
            <LibraryNewMenu
              onNewPrompt={() => promptDialog.onOpenChange(true)}
              onNewTheme={() => setCreatingTheme(true)}
              onNewImage={() => setCreatingImage(true)}
            />
          </>
        }
      />
      <div className="mb-4 flex flex-wrap gap-3">
        <LibrarySearchBox value={search} onChange={setSearch} />
        <LibraryFilterBar active={filter} onChange={setFilter} />
      </div>
      <LibraryResults filter={filter} search={search} />
      <PromptEditorDialog {...promptDialog} />
      <CustomThemeDialog open={isCreatingTheme} onOpenChange={setCreatingTheme} />
      <GenerateImageDialog open={isCreatingImage} onOpenChange={setCreatingImage} />
    </Page>
  );
}
