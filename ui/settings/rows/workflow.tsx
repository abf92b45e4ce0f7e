import { getEffectiveDefaultChatMode } from "#bridge/shared/settings-record.ts";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { MacNotificationHelp } from "#ui/shared/notifications/mac-notification-help.tsx";
import { useEnableNotifications } from "#ui/shared/notifications/use-enable-notifications.ts";
import { AutoApproveSwitch } from "#ui/shared/proposals/auto-approve-switch.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FlagRow, SelectRow, SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

const chatModeLabels = { "local-agent": "Agent", build: "Build", ask: "Ask", plan: "Plan" };
const defaultChatModeOptions = [
  {
    value: "local-agent",
    label: chatModeLabels["local-agent"],
    description: "Better at bigger tasks",
  },
  { value: "build", label: chatModeLabels.build, description: "Generate and edit code" },
] as const;

export function DefaultChatModeSetting() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  if (!settings) return null;
  const mode = getEffectiveDefaultChatMode(settings);
  return (
    <SelectRow
      id="default-chat-mode"
      label={t("workflow.defaultChatMode")}
      description={t("workflow.defaultChatModeDescription")}
      value={mode}
      placeholder={chatModeLabels[mode]}
      options={defaultChatModeOptions}
      onChange={(defaultChatMode) => write({ defaultChatMode })}
    />
  );
}

export function AutoApproveRow() {
  const { t } = useTranslator("settings");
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

export function AppBlueprintSwitch() {
  const { t } = useTranslator("settings");
  return (
    <FlagRow
      id="app-blueprint"
      flag="enableAppBlueprint"
      isOnByDefault
      label={t("workflow.appBlueprint")}
      description={t("workflow.appBlueprintDescription")}
    />
  );
}

export function TestingForNewAppsSwitch() {
  return (
    <FlagRow
      id="enable-testing-for-new-apps"
      flag="enableTestingForNewApps"
      label="Enable Testing for New Apps"
      description="When creating a new app, opt it into AI E2E testing by default. This only affects apps created while this setting is on; existing apps are unchanged."
    />
  );
}

export function AutoExpandPreviewSwitch() {
  return (
    <FlagRow
      id="auto-expand-preview"
      flag="autoExpandPreviewPanel"
      label="Auto-expand preview panel"
      description="Automatically expand the preview panel when code changes are made."
    />
  );
}

export function KeepPreviewsRunningSwitch() {
  const { settings, write } = useSettingWriter();
  return (
    <SwitchRow
      id="keep-previews-running"
      label="Keep app previews running forever"
      description="Note: this may take more memory but allows faster preview loads when switching apps."
      checked={settings?.previewIdleTimeoutPolicy === "never"}
      onChange={(isOn) => write({ previewIdleTimeoutPolicy: isOn ? "never" : "default" })}
    />
  );
}

export function ChatEventNotificationsSwitch() {
  const { isEnabled, enable, disable, showMacGuide, setShowMacGuide } = useEnableNotifications();
  return (
    <>
      <SwitchRow
        id="chat-event-notifications"
        label="Enable notifications"
        description="Show native notifications when a chat response completes or a questionnaire needs your input while the app is not focused."
        checked={isEnabled}
        onChange={(isOn) => void (isOn ? enable() : disable())}
      />
      <MacNotificationHelp open={showMacGuide} onClose={() => setShowMacGuide(false)} />
    </>
  );
}
