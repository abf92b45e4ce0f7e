/*
 * Two switches that need more than `FlagRow` offers: one writes into a nested object, the other
 * depends on a second setting. Each can add a warning to its description when the two settings
 * concerned do not fit together.
 */
import { RowWarning, SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The other experiments must survive a change, so the new object starts from the current one: `{
 * a: true }` becomes `{ a: true, enableCloudSandbox: true }`. Switching off leaves `runtimeMode2`
 * alone, hence the warning while that is still `cloud`.
 */
export function CloudSandboxExperimentSwitch() {
  const { t } = useTranslator("settings");
  const { settings, change } = useSettingWriter();
  const isOn = settings?.experiments?.enableCloudSandbox === true;
  return (
    <SwitchRow
      id="enable-cloud-sandbox-experiment"
      label={t("rows.enableCloudSandbox")}
      description={
        <>
          {t("rows.runAppOnCloud")}
          {!isOn && settings?.runtimeMode2 === "cloud" && (
            <RowWarning>{t("rows.cloudSandboxStillActive")}</RowWarning>
          )}
        </>
      }
      checked={isOn}
      onChange={(enableCloudSandbox) =>
        change(({ experiments }) => ({ experiments: { ...experiments, enableCloudSandbox } }))
      }
    />
  );
}

export function McpToolSearchSwitch() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  // A stored `enableMcpToolSearch` is not cleared without the sandbox; the switch merely shows as
  // off, and as on again once the sandbox is back.
  const hasSandbox = settings?.enableSandboxScriptExecution === true;
  return (
    <SwitchRow
      id="enable-mcp-tool-search"
      label={t("rows.enableMcpToolSearch")}
      description={
        <>
          {t("rows.whenManyMcpTools")}
          {settings && !hasSandbox && (
            <RowWarning>{t("rows.cannotEnabledUnlessSandbox")}</RowWarning>
          )}
        </>
      }
      checked={hasSandbox && settings.enableMcpToolSearch === true}
      disabled={!hasSandbox}
      onChange={(enableMcpToolSearch) => write({ enableMcpToolSearch })}
    />
  );
}
