/*
 * Shows the folder for the apps and lets the user choose another or go back to the default. A
 * query asks the host for the path, whether it can be reached and whether it is the default.
 * Selecting and resetting both store their result through `apply`. An error of the query appears
 * inside the row, errors of the two actions as toasts.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { FolderOpen } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PathLine, RowWarning } from "./controls.tsx";

export function CustomAppsFolderSetting() {
  const { t } = useTranslator("settings");
  const { refreshSettings } = useSettings();
  const { data: folder, error } = useQuery({
    queryKey: queryKeys.settings.appsFolder,
    queryFn: () => ipcClient.system.getCustomAppsFolder(),
    // The folder may have been removed outside the application.
    staleTime: 0,
  });
  // Null stands for the default folder. The settings are refreshed after the host has taken the
  // path, not alongside, and a rejection of either step reaches the `onError` of the calling
  // mutation.
  const apply = async (path: string | null) => {
    await ipcClient.system.setCustomAppsFolder(path);
    await refreshSettings();
  };
  const select = useMutation({
    // There are three outcomes: a path is applied and confirmed, a cancelled choice does nothing,
    // and no path without a cancellation gets an error toast. The success toast stands here
    // because `onSuccess` would run after a cancelled choice too.
    async mutationFn() {
      const { path, canceled } = await ipcClient.system.selectCustomAppsFolder();
      if (path) {
        await apply(path);
        showSuccess(t("rows.customAppsFolderUpdated"));
      } else if (!canceled) showError(t("rows.unableUseSelectedFolder"));
    },
    onError: ({ message }) => showError(t("rows.failedSetCustomApps", { message })),
  });
  const reset = useMutation({
    mutationFn: () => apply(null),
    onSuccess: () => showSuccess(t("rows.appsFolderResetSuccessfully")),
    onError: ({ message }) => showError(t("rows.failedResetAppsFolder", { message })),
  });

  // Until the query has answered, the folder counts as available and default, so neither the
  // inaccessible text nor the reset button flashes up while the path reads as loading.
  const { path = t("common:loading"), isPathAvailable = true, isPathDefault = true } = folder ?? {};
  return (
    <SettingRow
      tall
      label={t("rows.customizeAppsFolder")}
      description={
        <>
          {isPathAvailable ? t("rows.topLevelFolderMorvint") : t("rows.appsFolderInaccessibleMake")}
          {error ? (
            <RowWarning>{t("rows.failedFetchAppsFolder", { message: error.message })}</RowWarning>
          ) : (
            <PathLine
              caption={isPathDefault ? t("rows.defaultFolder") : t("rows.customFolder")}
              path={path}
              isBroken={!isPathAvailable}
            />
          )}
        </>
      }
    >
      <div className="flex gap-2">
        {!isPathDefault && (
          <Button variant="ghost" onClick={() => reset.mutate()}>
            {t("rows.resetDefault")}
          </Button>
        )}
        <Button
          data-testid="customize-apps-folder-button"
          busy={select.isPending}
          onClick={() => select.mutate()}
        >
          {!select.isPending && <FolderOpen />}
          {select.isPending ? t("rows.selecting") : t("rows.selectFolder")}
        </Button>
      </div>
    </SettingRow>
  );
}
