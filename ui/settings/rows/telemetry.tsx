/*
 * The switch for telemetry consent, and a row that displays the telemetry id or "n/a" when there
 * is none.
 */
import { Badge } from "#ui/kit/badge.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

/**
 * Only "opted_in" counts as on, so a missing answer and settings that are still loading both show
 * as off. Turning it off stores "opted_out" and doesn't clear the key.
 */
export function TelemetrySwitch() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  return (
    <SwitchRow
      id="telemetry-switch"
      label={t("telemetry.enable")}
      description={t("rows.recordsAnonymousUsageData")}
      checked={settings?.telemetryConsent === "opted_in"}
      onChange={(isOn) => write({ telemetryConsent: isOn ? "opted_in" : "opted_out" })}
    />
  );
}

export function TelemetryIdRow() {
  const { t } = useTranslator("settings");
  const { settings } = useSettings();
  return (
    <SettingRow label={t("rows.telemetryId")}>
      <Badge className="font-mono">{settings?.telemetryUserId ?? "n/a"}</Badge>
    </SettingRow>
  );
}
