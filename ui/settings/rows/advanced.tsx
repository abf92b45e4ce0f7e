/*
 * Three switches that each tie one boolean setting to a label and a description. `FlagRow` does
 * the reading and writing, so `flag` decides what is stored, while `id` just names the control in
 * the page.
 */
import { FlagRow } from "./controls.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * `McpToolSearchSwitch` depends on this setting: while it is off, that switch shows as off and is
 * disabled.
 */
export function SandboxScriptSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-sandbox-script-execution"
      flag="enableSandboxScriptExecution"
      label={t("rows.enableSandboxScriptExecution")}
      description={t("rows.allowLocalAgentAttachment")}
    />
  );
}

export function BlockUnsafeNpmPackagesSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="block-unsafe-npm-packages"
      flag="blockUnsafeNpmPackages"
      isOnByDefault
      label={t("rows.blockUnsafeNpmPackages")}
      description={t("rows.usesSocketPackageSecurity")}
    />
  );
}

export function AutoApproveNonSchemaSqlSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="enable-auto-approve-non-schema-sql"
      flag="autoApproveNonSchemaSql"
      label={t("rows.skipConsentNonSchema")}
      description={t("rows.inAgentModeSkip")}
    />
  );
}
