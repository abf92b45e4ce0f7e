/*
 * Draws one select for each entry of the search index that belongs to the given section. The
 * choices and the default come from `selectSettings`, looked up by the entry's name. Picking a
 * value writes that one key; picking the default writes undefined, which the next render reads as
 * the default again.
 */
import { selectSettings } from "#bridge/shared/settings-record.ts";
import { selectRows } from "#ui/base/settings-page/search-index.ts";
import type { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { inAllLanguages, useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

/** The section's settings that are one of several values. */
export function SelectRows({ section }: { section: SettingsSectionId }) {
  const { t } = useTranslator();
  const { settings, write } = useSettingWriter();
  return selectRows
    .filter(({ sectionId }) => sectionId === section)
    .map(({ id, name, label, description }) => {
      const { standard, options } = selectSettings[name];
      const value = settings?.[name] ?? standard;
      const chosen = options.find((option) => option.value === value)?.description;
      // The chosen option's description takes the place of the row's own. A stored value that
      // matches no option leaves the row's text standing.
      const shown = chosen ? inAllLanguages(chosen) : description;
      return (
        <div key={id} id={id}>
          <SelectRow
            id={name}
            label={t(label)}
            description={shown && t(shown)}
            value={value}
            placeholder={String(value)}
            options={options.map((option) => ({
              value: option.value,
              label: inAllLanguages(option.label),
            }))}
            onChange={(next) => write({ [name]: next === standard ? undefined : next })}
          />
        </div>
      );
    });
}
