/*
 * Lists the label and description of each setting in the active section, taken from the index that
 * the settings search uses, so a new entry there shows up here by itself.
 */
import { useAtomValue } from "jotai";
import { Page, PageHeader, PageSection } from "#ui/kit/page.tsx";
import { settingsSearchIndex } from "#ui/shell/sidebar/settings/search-index.ts";
import { settingsSectionLabel } from "#ui/shell/sidebar/settings/sections.ts";
import { activeSettingsSectionAtom } from "#ui/shell/state/settings-page.ts";

/** Says what the settings page will hold, by section, until it exists. */
export function ComingSettings() {
  const sectionId = useAtomValue(activeSettingsSectionAtom);
  // Entries keep the order of the index. A section without entries shows just its heading, and
  // another active section renders the list anew.
  const settings = settingsSearchIndex.filter((entry) => entry.sectionId === sectionId);
  return (
    <Page>
      <PageHeader
        title="Settings"
        description="These settings come with one of the next versions."
      />
      <PageSection id={sectionId} title={settingsSectionLabel(sectionId)}>
        {settings.map(({ id, label, description }) => (
          <div key={id} id={id} className="border-b py-2">
            <div className="font-medium">{label}</div>
            <div className="text-small text-2">{description}</div>
          </div>
        ))}
      </PageSection>
    </Page>
  );
}
