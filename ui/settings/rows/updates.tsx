import { ipcClient } from "#bridge/window/ipc-client.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { noticeToast, showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRow, SwitchRow } from "./controls.tsx";

/** The host reads the update settings only when it starts. */
function offerRestart(title: string): void {
  noticeToast({
    title,
    description: "You will need to restart VelkrinStudio for your settings to take effect.",
    action: {
      label: "Restart VelkrinStudio",
      onClick: () => void ipcClient.system.restartVelkrinStudio().catch(showError),
    },
  });
}

function offerStableDownload(): void {
  const url = buildSettings.downloadPageUrl;
  noticeToast({
    title: "Using Stable release channel",
    description:
      "You'll stay on your current version until a newer stable release is available, or you can manually downgrade now.",
    ...(url && { action: { label: "Download Stable", onClick: () => openExternalUrl(url) } }),
  });
}

export function AutoUpdateSwitch() {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  if (!settings) return null;
  return (
    <SwitchRow
      id="enable-auto-update"
      label={t("general.autoUpdate")}
      description={t("general.autoUpdateDescription")}
      checked={settings.enableAutoUpdate}
      onChange={(enableAutoUpdate) => {
        updateSettings({ enableAutoUpdate }).then(
          () => offerRestart("Auto-update settings changed"),
          console.error,
        );
      }}
    />
  );
}

const channelNotices = {
  stable: offerStableDownload,
  beta: () => offerRestart("Using Beta release channel"),
};

export function ReleaseChannelSetting() {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  if (!settings) return null;
  return (
    <SelectRow<typeof settings.releaseChannel>
      id="release-channel"
      label={t("general.releaseChannel")}
      description={t("general.releaseChannelDescription")}
      value={settings.releaseChannel}
      options={[
        { value: "stable", label: t("general.stable") },
        { value: "beta", label: t("general.beta") },
      ]}
      onChange={(releaseChannel) => {
        updateSettings({ releaseChannel }).then(channelNotices[releaseChannel], console.error);
      }}
    />
  );
}
