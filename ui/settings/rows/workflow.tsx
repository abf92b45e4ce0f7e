/*
 * Rows for the default chat mode, automatic approval, running previews and chat notifications. The
 * mode and the preview policy are written through `useSettingWriter`, while approval and
 * notifications leave their state to the shared switch and hook.
 */
import { getEffectiveDefaultChatMode } from "#bridge/shared/settings-record.ts";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { MacNotificationHelp } from "#ui/shared/notifications/mac-notification-help.tsx";
import { useEnableNotifications } from "#ui/shared/notifications/use-enable-notifications.ts";
import { AutoApproveSwitch } from "#ui/shared/proposals/auto-approve-switch.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRow, SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

/**
 * Names more modes than can be picked below, because the effective default may be one that is not
 * among the options. The select then takes its text from here as the placeholder.
 */
const chatModeLabels = {
  "local-agent": phrase("settings:rows.agent"),
  build: phrase("settings:rows.build"),
  ask: phrase("settings:rows.ask"),
  plan: phrase("home:preview.plan"),
};
const defaultChatModeOptions = [
  {
    value: "local-agent",
    label: chatModeLabels["local-agent"],
    description: phrase("settings:rows.betterAtBiggerTasks"),
  },
  {
    value: "build",
    label: chatModeLabels.build,
    description: phrase("settings:rows.generateEditCode"),
  },
] as const;

export function DefaultChatModeSetting() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  if (!settings) return null;
  // The mode shown is worked out from the settings as a whole, not read from `defaultChatMode`,
  // although a pick writes that key.
  const mode = getEffectiveDefaultChatMode(settings);
  return (
    <SelectRow
      id="default-chat-mode"
      label={t("workflow.defaultChatMode")}
      description={t("workflow.defaultChatModeDescription")}
      value={mode}
      placeholder={t(chatModeLabels[mode])}
      options={defaultChatModeOptions}
      onChange={(defaultChatMode) => write({ defaultChatMode })}
    />
  );
}

/**
 * The row supplies the label, so the switch hides its own. `htmlFor` works only if
 * `AutoApproveSwitch` gives its control this id.
 */
export function AutoApproveRow() {
  const { t } = useTranslator("settings");
  return (
    <SettingRow
      htmlFor="auto-approve"
      label={t("workflow.autoApprove")}
      description={t("workflow.autoApproveDescription")}
    >
      <AutoApproveSwitch showToast={false} showLabel={false} />
    </SettingRow>
  );
}

/**
 * Only "never" shows as on. Turning it off writes "default", whatever the policy was before.
 */
export function KeepPreviewsRunningSwitch() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  return (
    <SwitchRow
      id="keep-previews-running"
      label={t("rows.keepAppPreviewsRunning")}
      description={t("rows.noteMayTakeMore")}
      checked={settings?.previewIdleTimeoutPolicy === "never"}
      onChange={(isOn) => write({ previewIdleTimeoutPolicy: isOn ? "never" : "default" })}
    />
  );
}

/**
 * The switch and the help dialog share one hook: it provides the flag that opens the guide, and
 * closing the dialog resets it.
 */
export function ChatEventNotificationsSwitch() {
  const { t } = useTranslator("settings");
  const { isEnabled, enable, disable, showMacGuide, setShowMacGuide } = useEnableNotifications();
  return (
    <>
      <SwitchRow
        id="chat-event-notifications"
        label={t("rows.enableNotifications")}
        description={t("rows.showNativeNotificationsWhen")}
        checked={isEnabled}
        onChange={(isOn) => void (isOn ? enable() : disable())}
      />
      <MacNotificationHelp open={showMacGuide} onClose={() => setShowMacGuide(false)} />
    </>
  );
}
