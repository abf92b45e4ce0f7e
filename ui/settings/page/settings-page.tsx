import { useAtomValue } from "jotai";
import { Page, PageHeader, PageSection } from "#ui/kit/page.tsx";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { settingsSectionLabel } from "#ui/base/settings-page/sections.ts";
import { SettingsSectionId } from "#ui/base/settings-page/setting-ids.ts";
import { activeSettingsSectionAtom } from "#ui/base/settings-page/active-section.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { sectionContents } from "./sections.ts";

/** Shows the one section that the sidebar or the search has chosen. */
export function SettingsPage() {
  const { t } = useTranslator("settings");
  const sectionId = useAtomValue(activeSettingsSectionAtom);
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
  const { description, rows } = sectionContents[id];
  const isDanger = id === SettingsSectionId.dangerZone;
  return (
    <PageSection
      id={id}
      title={t(settingsSectionLabel(id))}
      description={t(description)}
      className={isDanger ? "[&_h2]:text-danger [&>div]:border-danger-line" : undefined}
    >
      {rows.map(([Control, anchor], position) => (
        <div key={anchor ?? position} id={anchor}>
          <Control />
        </div>
      ))}
    </PageSection>
  );
}
