/*
 * Lets the user choose where apps run: on the host, in Docker or in the cloud sandbox. A choice is
 * stored at once when the selected app isn't running. Otherwise it waits in pendingMode until a
 * dialog is confirmed, because switching also stops that app.
 */
import { useMutation } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { useState } from "react";
import type { AppRuntimeMode } from "#bridge/shared/settings-record.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { useAppPreviewUrl } from "#ui/shared/app-run/state-hooks.ts";
import { useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { WebLink } from "#ui/shared/web-link.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { RowWarning, SelectRow } from "./controls.tsx";

/**
 * The labels are phrases rather than finished texts, because no translator is at hand outside a
 * component.
 */
const runtimeModes = [
  { value: "host", label: phrase("settings:rows.localDefault") },
  { value: "docker", label: phrase("settings:rows.dockerExperimental") },
  { value: "cloud", label: phrase("settings:rows.cloudSandbox") },
] as const;

export function RuntimeModeSetting() {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  const appId = useAtomValue(selectedAppIdAtom);
  // An app counts as running while it has a preview address. Null covers both no selected app and
  // a selected one that isn't running.
  const runningAppId = useAppPreviewUrl(appId) ? appId : null;
  const { stopApp } = useRunApp();
  const [pendingMode, setPendingMode] = useState<AppRuntimeMode | null>(null);
  const { mutate: switchTo } = useMutation({
    async mutationFn(runtimeMode2: AppRuntimeMode) {
      // Stored before the app is stopped, so that its next start finds the new mode. If storing
      // fails, the app isn't stopped and goes on running.
      await updateSettings({ runtimeMode2 });
      // The mode applies when an app starts, which it does when its preview is shown again.
      if (runningAppId !== null) await stopApp(runningAppId);
    },
    onError: ({ message }) => showError(t("rows.failedUpdateRuntimeMode", { message })),
  });
  if (!settings) return null;

  const mode = settings.runtimeMode2 ?? "host";
  // Cloud stays in the list while it is the current mode, even with the experiment off; the select
  // would otherwise hold a value without an option. In "docker" mode with the flag unset, the list
  // is host and docker.
  const offersCloud = mode === "cloud" || settings.experiments?.enableCloudSandbox === true;
  const choose = (chosen: AppRuntimeMode) => {
    // Choosing the current mode again must not write, ask or stop anything.
    if (chosen === mode) return;
    if (runningAppId === null) switchTo(chosen);
    else setPendingMode(chosen);
  };
  return (
    <>
      <SelectRow
        id="runtime-mode"
        label={t("general.runtimeMode")}
        description={
          <>
            {t("general.runtimeModeDescription")}
            {mode === "docker" && (
              <RowWarning>
                {richText(t("rows.dockerModeIsExperimental"), {
                  b: <b />,
                  link: <WebLink url={buildSettings.dockerDesktopUrl} />,
                })}
              </RowWarning>
            )}
            {mode === "cloud" && <p className="mt-1">{t("rows.cloudSandboxRunsPreviews")}</p>}
          </>
        }
        value={mode}
        options={runtimeModes.filter(({ value }) => offersCloud || value !== "cloud")}
        onChange={choose}
      />
      <ConfirmDialog
        isOpen={pendingMode !== null}
        title={t("general.runtimeModeSwitchTitle")}
        message={t("general.runtimeModeSwitchDescription")}
        confirmText={t("general.runtimeModeSwitchAction")}
        confirmVariant="ink"
        onConfirm={() => {
          // The check narrows the type, since pendingMode can be null. The dialog closes right
          // away instead of waiting for the switch, whose failure shows up as an error toast.
          if (pendingMode) switchTo(pendingMode);
          setPendingMode(null);
        }}
        onCancel={() => setPendingMode(null)}
      />
    </>
  );
}
