/*
 * Shows the switch for automatic approval as a settings row.
 */
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { AutoApproveSwitch } from "#ui/shared/proposals/auto-approve-switch.tsx";
import { useTranslator } from "#ui/shell/translations/translator.ts";

export function AutoApproveRow() {
  const { t } = useTranslator("settings");
  // The row supplies the label and the explanation, so the switch is told to leave out its own
  // label, and its toast as well.
  return (
    <SettingRow
      htmlFor="auto-approve"
      label={t("workflow.autoApprove")}
      description="This will automatically approve code changes and run them."
    >
      <AutoApproveSwitch showToast={false} showLabel={false} />
    </SettingRow>
  );
}
