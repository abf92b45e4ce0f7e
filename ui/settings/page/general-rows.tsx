/*
 * Three rows for the settings page: a choice that reads and sets the theme, and two badges that
 * only display a value, each with a text for when there is none.
 */
import { Badge } from "#ui/kit/badge.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { type Theme, useTheme } from "#ui/shell/services/theme.tsx";
import { useAppVersion } from "#ui/shell/services/use-app-version.ts";
import { useSettings } from "#ui/shell/services/use-settings.ts";

/**
 * The choice offers them in this order.
 */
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

/**
 * Shows a dash as long as the version is null or undefined.
 */
export function AppVersionRow() {
  return (
    <SettingRow label="App Version">
      <Badge className="font-mono">{useAppVersion() ?? "-"}</Badge>
    </SettingRow>
  );
}

/**
 * `n/a` stands both for settings that haven't arrived and for settings without an id.
 */
export function TelemetryIdRow() {
  const { settings } = useSettings();
  return (
    <SettingRow label="Telemetry ID">
      <Badge className="font-mono">{settings?.telemetryUserId ?? "n/a"}</Badge>
    </SettingRow>
  );
}
