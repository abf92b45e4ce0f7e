/*
 * Controls for automatic updates and the release channel. Both write through `updateSettings` and
 * show a notice only once the write has succeeded; a failed write goes to the console. The notice
 * offers a restart, except after a change to stable, which offers a download. Neither control
 * renders before the settings have loaded.
 */
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { noticeToast, showError } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRow, SwitchRow } from "./controls.tsx";

/** The host reads the update settings only when it starts. */
function offerRestart(title: Phrase): void {
  noticeToast({
    title,
    description: phrase("settings:rows.needRestartVelkrinstudioSettings"),
    action: {
      label: phrase("settings:rows.restartVelkrinstudio"),
      onClick: () => void ipcClient.system.restartVelkrinStudio().catch(showError),
    },
  });
}

function offerStableDownload(): void {
  // Without an address in the build settings the spread adds nothing, and the toast appears with
  // its text but no button.
  const url = buildSettings.downloadPageUrl;
  noticeToast({
    title: phrase("settings:rows.usingStableReleaseChannel"),
    description: phrase("settings:rows.youllStayOnCurrent"),
    ...(url && {
      action: {
        label: phrase("settings:rows.downloadStable"),
        onClick: () => openExternalUrl(url),
      },
    }),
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
        // The error handler is the second argument of `then`, so it receives a failed write but
        // not an error thrown while offering the restart.
        updateSettings({ enableAutoUpdate }).then(
          () => offerRestart(phrase("settings:rows.autoUpdateChanged")),
          console.error,
        );
      }}
    />
  );
}

/**
 * The picked channel is the key into this table, so a channel added to the options needs an entry
 * here too.
 */
const channelNotices = {
  stable: offerStableDownload,
  beta: () => offerRestart(phrase("settings:rows.usingBetaReleaseChannel")),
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
        { value: "stable", label: phrase("settings:general.stable") },
        { value: "beta", label: phrase("settings:general.beta") },
      ]}
      onChange={(releaseChannel) => {
        updateSettings({ releaseChannel }).then(channelNotices[releaseChannel], console.error);
      }}
    />
  );
}
