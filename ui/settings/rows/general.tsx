/*
 * Rows for the theme, the display language, the zoom level and the application's version. Language
 * and zoom are read from the settings and written back, with a fallback while nothing is stored;
 * the theme goes through `useTheme`, and the version is just displayed. Option texts are either
 * phrases, translated when a row renders, or `verbatim` text that is not translated.
 */
import { Badge } from "#ui/kit/badge.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { type Theme, useTheme } from "#ui/base/services/theme.tsx";
import { useAppVersion } from "#ui/base/data/use-app-version.ts";
import { displayLanguages } from "#ui/base/translations/resources.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator, verbatim } from "#ui/base/translations/translator.ts";
import { SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

/**
 * Holds translation keys instead of finished text, so the list can be built once at module load
 * and still follow a change of language.
 */
const themes: readonly { value: Theme; label: Phrase }[] = [
  { value: "system", label: phrase("settings:general.themeSystem") },
  { value: "light", label: phrase("settings:general.themeLight") },
  { value: "dark", label: phrase("settings:general.themeDark") },
];

export function ThemeSetting() {
  const { t } = useTranslator("settings");
  const { theme, setTheme } = useTheme();
  return (
    <SettingRow label={t("general.theme")}>
      <Choice
        aria-label={t("general.theme")}
        value={theme}
        onValueChange={setTheme}
        options={showOptions(themes, t)}
      />
    </SettingRow>
  );
}

/**
 * A stored language without an option has no label to show, so its code doubles as the
 * placeholder: a stored `xx` appears as `xx` instead of an empty select.
 */
export function LanguageSetting() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  const stored = settings?.language ?? "en";
  return (
    <SelectRow
      id="language"
      label={t("general.language")}
      description={t("general.languageDescription")}
      value={stored}
      placeholder={stored}
      options={languageOptions}
      onChange={(language) => write({ language })}
    />
  );
}

/**
 * Stands below its use, which works because `LanguageSetting` reads it while rendering, after the
 * module has been evaluated.
 */
const languageOptions = displayLanguages.map(({ value, label }) => ({
  value,
  label: verbatim(label),
}));

/**
 * `as const` keeps the values as literal types such as `"125"`, so `zoomLevel` reaches `write` as
 * one of these five strings and not as an arbitrary one.
 */
const zoomLevelOptions = [
  {
    value: "90",
    label: verbatim("90%"),
    description: phrase("settings:rows.slightlyZoomedOutFit"),
  },
  { value: "100", label: verbatim("100%"), description: phrase("settings:rows.defaultZoomLevel") },
  {
    value: "110",
    label: verbatim("110%"),
    description: phrase("settings:rows.zoomInLittleEasier"),
  },
  {
    value: "125",
    label: verbatim("125%"),
    description: phrase("settings:rows.largeZoomImprovedReadability"),
  },
  {
    value: "150",
    label: verbatim("150%"),
    description: phrase("settings:rows.maximumZoomMaximumAccessibility"),
  },
] as const;

export function ZoomLevelSetting() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  return (
    <SelectRow
      id="zoom-level"
      label={t("general.zoom")}
      description={t("general.zoomDescription")}
      value={settings?.zoomLevel ?? "100"}
      options={zoomLevelOptions}
      onChange={(zoomLevel) => write({ zoomLevel })}
    />
  );
}

/**
 * The dash holds the place while `useAppVersion` has no value.
 */
export function AppVersionRow() {
  const { t } = useTranslator("settings");
  return (
    <SettingRow label={t("rows.appVersion")}>
      <Badge className="font-mono">{useAppVersion() ?? "-"}</Badge>
    </SettingRow>
  );
}
