import { useMutation, useQuery } from "@tanstack/react-query";
import { FolderOpen } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { PathLine, RowWarning } from "./controls.tsx";

export function CustomAppsFolderSetting() {
  const { refreshSettings } = useSettings();
  const { data: folder, error } = useQuery({
    queryKey: queryKeys.settings.appsFolder,
    queryFn: () => ipcClient.system.getCustomAppsFolder(),
    // The folder may have been removed outside the application.
    staleTime: 0,
  });
  const apply = async (path: string | null) => {
    await ipcClient.system.setCustomAppsFolder(path);
    await refreshSettings();
  };
  const select = useMutation({
    async mutationFn() {
      const { path, canceled } = await ipcClient.system.selectCustomAppsFolder();
      if (path) {
        await apply(path);
        showSuccess("Custom apps folder updated successfully");
      } else if (!canceled)
        showError(
          "Unable to use selected folder. Please ensure it is a valid directory with write permissions.",
        );
    },
    onError: ({ message }) => showError(`Failed to set custom apps folder: ${message}`),
  });
  const reset = useMutation({
    mutationFn: () => apply(null),
    onSuccess: () => showSuccess("Apps folder reset successfully"),
    onError: ({ message }) => showError(`Failed to reset apps folder path: ${message}`),
  });

  const { path = "Loading...", isPathAvailable = true, isPathDefault = true } = folder ?? {};
  return (
    <SettingRow
      tall
      label="Customize Apps Folder"
      description={
        <>
          {isPathAvailable
            ? "This is the top-level folder that Morvint Studio will store new applications in."
            : "Your apps folder is inaccessible. Make sure that the folder exists and has write permissions, or change it."}
          {error ? (
            <RowWarning>Failed to fetch apps folder path: {error.message}</RowWarning>
          ) : (
            <PathLine
              caption={isPathDefault ? "Default Folder:" : "Custom Folder:"}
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
            Reset to Default
          </Button>
        )}
        <Button
          data-testid="customize-apps-folder-button"
          busy={select.isPending}
          onClick={() => select.mutate()}
        >
          {!select.isPending && <FolderOpen />}
          {select.isPending ? "Selecting..." : "Select A Folder"}
        </Button>
      </div>
    </SettingRow>
  );
}
