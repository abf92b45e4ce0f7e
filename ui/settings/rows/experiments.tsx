import { FlagRow, RowWarning, SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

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

export function MultiWindowSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-multi-window"
      flag="enableMultiWindow"
      label={t("rows.enableMultipleWindows")}
      description={t("rows.showExperimentalOpenIn")}
    />
  );
}

export function AutoApproveSafeMcpToolsSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-auto-approve-safe-mcp-tools"
      flag="autoApproveSafeMcpTools"
      label={t("rows.skipConsentSafeMcp")}
      description={t("rows.inAgentModeUse")}
    />
  );
}

export function McpToolSearchSwitch() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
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

export function PnpmWarningSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-pnpm-minimum-release-age-warning"
      flag="enablePnpmMinimumReleaseAgeWarning"
      label={t("rows.enablePnpmUpgradeWarning")}
      description={t("rows.showPnpmReleaseAge")}
    />
  );
}

export function HomeAppSelectorSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-select-app-from-home-chat-input"
      flag="enableSelectAppFromHomeChatInput"
      label={t("rows.enableSelectAppFrom")}
      description={t("rows.showAppSelectorIn")}
    />
  );
}

export function CodeExplorerSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-code-explorer"
      flag="enableCodeExplorer"
      label={t("rows.enableCodeExplorer")}
      description={t("rows.letLocalAgentExplore")}
    />
  );
}
