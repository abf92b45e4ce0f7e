/*
 * Draws one switch for each entry of the search index that belongs to the given section. The
 * wrapper carries the entry's id and the switch its flag; the flag's value is left to `FlagRow`.
 */
import { switchRows } from "#ui/base/settings-page/search-index.ts";
import type { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FlagRow } from "./controls.tsx";

/** The section's settings that are plain switches. */
export function SwitchRows({ section }: { section: SettingsSectionId }) {
  const { t } = useTranslator();
  return switchRows
    .filter(({ sectionId }) => sectionId === section)
    .map(({ id, flag, label, description }) => (
      <div key={id} id={id}>
        <FlagRow
          id={flag}
          flag={flag}
          label={t(label)}
          description={description && t(description)}
        />
      </div>
    ));
}
