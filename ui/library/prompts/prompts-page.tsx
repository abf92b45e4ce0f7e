import { FileText, Plus } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { usePrompts } from "#ui/base/data/use-prompts.ts";
import { LibraryGrid } from "../library-grid.tsx";
import { promptItem } from "../library-items.ts";
import { PromptEditorDialog } from "./prompt-editor-dialog.tsx";
import { useAddPromptDeepLink } from "./use-add-prompt-deep-link.ts";

export function PromptsPage() {
  const { prompts, isLoading, error, refetch } = usePrompts();
  const dialog = useAddPromptDeepLink();
  return (
    <Page width="full">
      <PageHeader
        title="Library: Prompts"
        actions={
          <Button variant="ink" onClick={() => dialog.onOpenChange(true)}>
            <Plus />
            New Prompt
          </Button>
        }
      />
      {isLoading && <p className="text-2">Loading...</p>}
      {error && (
        <LoadFailure
          title="Error loading prompts"
          error={error}
          onRetry={refetch}
          className="mb-4"
        />
      )}
      {!isLoading && !error && prompts.length === 0 && (
        <EmptyState icon={<FileText />} title="No prompts yet. Create one to get started." />
      )}
      <LibraryGrid items={prompts.map(promptItem)} />
      <PromptEditorDialog {...dialog} />
    </Page>
  );
}
