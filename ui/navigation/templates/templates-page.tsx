import { useCanGoBack } from "@tanstack/react-router";
import { useState } from "react";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { CreateAppDialog } from "./create-app-dialog.tsx";
import { TemplateCard } from "./template-card.tsx";
import { useAppTemplates } from "#ui/base/data/use-app-templates.ts";

/** Chooses what new apps start from, and creates one. */
export function TemplatesPage() {
  const { templates, isLoading } = useAppTemplates();
  const { settings, updateSettings } = useSettings();
  const [isCreateOpen, setCreateOpen] = useState(false);
  // Until there is a home screen the first page of a window is this one: nothing is before it.
  const canGoBack = useCanGoBack();
  const selected = templates.find(({ id }) => id === settings?.selectedTemplateId);
  const sections = [
    { title: "Official templates", shown: templates.filter(({ isOfficial }) => isOfficial) },
    { title: "Community templates", shown: templates.filter(({ isOfficial }) => !isOfficial) },
  ];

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
        title="Pick your default template"
        description={`Choose a starting point for your new project.${isLoading ? " Loading additional templates..." : ""}`}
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
