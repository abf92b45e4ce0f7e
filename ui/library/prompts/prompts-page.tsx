/*
 * Shows the user's prompts as a grid, with a button that opens a blank editor. The prompts hook
 * supplies the list along with its loading and error state, and these decide which notice stands
 * above the grid. The page holds no copy of the list, only whether the editor is open.
 */
import { FileText, Plus } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { usePrompts } from "#ui/base/data/use-prompts.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { LibraryGrid } from "../library-grid.tsx";
import { promptItem } from "../library-items.ts";
import { PromptEditorDialog } from "./prompt-editor-dialog.tsx";

export function PromptsPage() {
  const { t } = useTranslator("home");
  const { prompts, isLoading, error, refetch } = usePrompts();
  const [isCreating, setCreating] = useState(false);
  // The empty state waits until loading is over and has not failed, so an unknown list is not
  // presented as an empty one. The grid is drawn in every state, which means `prompts` must be an
  // array even while loading or after an error.
  return (
    <Page width="full">
      <PageHeader
        title={t("library.prompts.libraryPrompts")}
        actions={
          <Button variant="ink" onClick={() => setCreating(true)}>
            <Plus />
            {t("library.prompts.newPrompt")}
          </Button>
        }
      />
      {isLoading && <p className="text-2">{t("common:loading")}</p>}
      {error && (
        <LoadFailure
          title={t("library.prompts.errorLoadingPrompts")}
          error={error}
          onRetry={refetch}
          className="mb-4"
        />
      )}
      {!isLoading && !error && prompts.length === 0 && (
        <EmptyState icon={<FileText />} title={t("library.prompts.noPromptsYetCreate")} />
      )}
      <LibraryGrid items={prompts.map(promptItem)} />
      <PromptEditorDialog open={isCreating} onOpenChange={setCreating} />
    </Page>
  );
}
