import { Badge } from "#ui/kit/badge.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { type Theme, useTheme } from "#ui/base/services/theme.tsx";
import { useAppVersion } from "#ui/base/data/use-app-version.ts";
import { displayLanguages } from "#ui/base/translations/resources.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

const themes: readonly { value: Theme; label: string }[] = [
  { value: "system", label: "System" },
  { value: "light", label: "Light" },
  { value: "dark", label: "Dark" },
];

export function ThemeSetting() {
  const { theme, setTheme } = useTheme();
  return (
    <SettingRow label="Theme">
      <Choice aria-label="Theme" value={theme} onValueChange={setTheme} options={themes} />
    </SettingRow>
  );
}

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
      options={displayLanguages}
      onChange={(language) => write({ language })}
    />
  );
}

const zoomLevelOptions = [
  { value: "90", label: "90%", description: "Slightly zoomed out to fit more content on screen." },
  { value: "100", label: "100%", description: "Default zoom level." },
  { value: "110", label: "110%", description: "Zoom in a little for easier reading." },
  { value: "125", label: "125%", description: "Large zoom for improved readability." },
  { value: "150", label: "150%", description: "Maximum zoom for maximum accessibility." },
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

export function AppVersionRow() {
  return (
    <SettingRow label="App Version">
      <Badge className="font-mono">{useAppVersion() ?? "-"}</Badge>
    </SettingRow>
  );
}
