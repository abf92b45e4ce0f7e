/*
 * Shows the stored autoApproveChanges setting as a switch and writes each flip back through
 * updateSettings. The switch keeps no state of its own: its position comes from the settings, and
 * it stands at off while these are not loaded.
 */
import { Switch } from "#ui/kit/switch.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Lets the host apply an answer's changes without asking. */
export function AutoApproveSwitch({ showToast = true, showLabel = true }) {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  const change = (autoApproveChanges: boolean) =>
    updateSettings({ autoApproveChanges }).then(
      () => {
        // Only a successful switch to on is announced; switching off stays silent, and so does a
        // failed update.
        if (autoApproveChanges && showToast)
          showInfo(t("home:shared.proposals.canDisableAutoApprove"));
      },
      () => {},
    );
  return (
    <Switch
      id="auto-approve"
      aria-label={t("home:shared.proposals.autoApprove")}
      label={showLabel ? t("workflow.autoApprove") : undefined}
      checked={settings?.autoApproveChanges ?? false}
      onCheckedChange={(isOn) => void change(isOn)}
    />
  );
}
