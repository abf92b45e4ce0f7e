/*
 * Shows the user's custom themes as a grid, with a button that opens the dialog for a new one. The
 * themes hook supplies the list and its loading and error state; the page itself remembers only
 * whether the dialog is open. Editing and deleting are not wired up here.
 */
import { Palette, Plus } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { CustomThemeDialog } from "#ui/shared/themes/custom-theme-dialog.tsx";
import { useCustomThemes } from "#ui/base/data/use-themes.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { LibraryGrid } from "../library-grid.tsx";
import { themeItem } from "../library-items.ts";

export function ThemesPage() {
  const { t } = useTranslator("home");
  const { customThemes, isLoading, error, refetch } = useCustomThemes();
  const [isCreating, setCreating] = useState(false);
  // An empty list counts as "no themes yet" only after loading has ended without an error. The
  // grid is rendered regardless, so `customThemes` has to be an array in every state, and themes
  // still held after an error stay visible below the failure notice.
  return (
    <Page width="full">
      <PageHeader
        title={t("library.themes.themes")}
        actions={
          <Button variant="ink" onClick={() => setCreating(true)}>
            <Plus />
            {t("library.themes.newTheme")}
          </Button>
        }
      />
      {isLoading && <p className="text-2">{t("common:loading")}</p>}
      {error && (
        <LoadFailure
          title={t("library.themes.errorLoadingThemes")}
          error={error}
          onRetry={refetch}
          className="mb-4"
        />
      )}
      {!isLoading && !error && customThemes.length === 0 && (
        <EmptyState icon={<Palette />} title={t("library.themes.noCustomThemesYet")} />
      )}
      <LibraryGrid items={customThemes.map(themeItem)} />
      <CustomThemeDialog open={isCreating} onOpenChange={setCreating} />
    </Page>
  );
}
