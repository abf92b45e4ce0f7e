/*
 * Renders the page header and below it the section named by `activeSettingsSectionAtom`. The atom
 * is the page's single input: whatever sets it decides which section appears. `SettingsSection`
 * then looks up the texts of that section and puts its own controls first, followed by the select
 * rows and the switch rows that belong to the same id.
 */
import { useAtomValue } from "jotai";
import { Page, PageHeader, PageSection } from "#ui/kit/page.tsx";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { settingsSections, SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { activeSettingsSectionAtom } from "#ui/base/settings-page/active-section.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRows } from "../rows/select-rows.tsx";
import { SwitchRows } from "../rows/switch-rows.tsx";
import { sectionRows } from "./sections.ts";

/** Shows the one section that the sidebar or the search has chosen. */
export function SettingsPage() {
  const { t } = useTranslator("settings");
  const sectionId = useAtomValue(activeSettingsSectionAtom);
  // The key makes React mount a new section when the id changes, so state inside the old rows
  // isn't carried over to the next section.
  return (
    <Page>
      <PageHeader
        back={<GoBackButton />}
        eyebrow={t("page.system")}
        title={t("page.settings")}
        description={t("page.managePreferencesProvidersIntegrations")}
      />
      <SettingsSection key={sectionId} id={sectionId} />
    </Page>
  );
}

function SettingsSection({ id }: { id: SettingsSectionId }) {
  const { t } = useTranslator();
  // The `!` relies on `settingsSections` having an entry for each id; an id without one would
  // throw here.
  const { label, description } = settingsSections.find((section) => section.id === id)!;
  const isDanger = id === SettingsSectionId.dangerZone;
  // The anchor becomes the DOM id of the row, the target that a search result can point to. Rows
  // without an anchor use their position as key, which holds as long as the order of the rows in a
  // section is fixed.
  return (
    <PageSection
      id={id}
      title={t(label)}
      description={t(description)}
      className={isDanger ? "[&_h2]:text-danger [&>div]:border-danger-line" : undefined}
    >
      {sectionRows[id].map(([Control, anchor], position) => (
        <div key={anchor ?? position} id={anchor}>
          <Control />
        </div>
      ))}
      <SelectRows section={id} />
      <SwitchRows section={id} />
    </PageSection>
  );
}
