/*
 * Lists the templates in an official and a community section and keeps the user's choice in the
 * settings. A card reports an accepted choice, the page writes its id to the settings, and the
 * changed settings then mark the card as selected. The create button of that card opens the
 * dialog, which is given the same selected template.
 */
import { useCanGoBack } from "@tanstack/react-router";
import { useState } from "react";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { CreateAppDialog } from "./create-app-dialog.tsx";
import { TemplateCard } from "./template-card.tsx";
import { useAppTemplates } from "#ui/base/data/use-app-templates.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Chooses what new apps start from, and creates one. */
export function TemplatesPage() {
  const { t } = useTranslator("home");
  const { templates, isLoading } = useAppTemplates();
  const { settings, updateSettings } = useSettings();
  const [isCreateOpen, setCreateOpen] = useState(false);
  // Until there is a home screen the first page of a window is this one: nothing is before it.
  const canGoBack = useCanGoBack();
  // Undefined while the settings are missing or when they name an id that isn't in the list; then
  // no card is selected and no create button is visible.
  const selected = templates.find(({ id }) => id === settings?.selectedTemplateId);
  // The two filters are opposites, so a template lands in exactly one section. A section without
  // templates is dropped together with its heading.
  const sections = [
    {
      title: t("navigation.templates.officialTemplates"),
      shown: templates.filter(({ isOfficial }) => isOfficial),
    },
    {
      title: t("navigation.templates.communityTemplates"),
      shown: templates.filter(({ isOfficial }) => !isOfficial),
    },
  ];

  // Keeps no local copy of the choice, so a write that fails leaves the selection to whatever the
  // settings say.
  const select = (selectedTemplateId: string) =>
    // A failure shows up as a toast of its own.
    void updateSettings({ selectedTemplateId }).catch(() => {});
  const drawCard = (template: AppTemplate) => (
    <TemplateCard
      key={template.id}
      template={template}
      isSelected={template === selected}
      onSelect={select}
      onCreateApp={() => setCreateOpen(true)}
    />
  );

  return (
    <Page className="@container">
      <PageHeader
        back={canGoBack && <GoBackButton />}
        title={t("navigation.templates.pickDefaultTemplate")}
        description={t(
          isLoading
            ? "navigation.templates.startingPointWhileLoading"
            : "navigation.templates.startingPoint",
        )}
      />
      {sections.map(
        ({ title, shown }) =>
          shown.length > 0 && (
            <section key={title} className="mb-8">
              <h2 className="mb-3 text-title">{title}</h2>
              <div className="grid gap-4 @lg:grid-cols-2">{shown.map(drawCard)}</div>
            </section>
          ),
      )}
      <CreateAppDialog open={isCreateOpen} onOpenChange={setCreateOpen} template={selected} />
    </Page>
  );
}
