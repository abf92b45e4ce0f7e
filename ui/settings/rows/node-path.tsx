/*
 * Shows which Node.js is in use and lets the user point to another folder or go back to the
 * system's. Browsing and resetting both end in the same apply step, which stores the folder, has
 * the host reload its path and fetches the status again. The description below the label reads
 * that status, so it changes once apply has finished.
 */
import { useMutation } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PathLine } from "./controls.tsx";
import { useNodeStatus } from "./use-node-status.ts";

/** Names the folder of a Node.js that is not on the search path. */
export function NodePathSetting() {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  const { refresh } = useNodeStatus();
  // The order matters: the host reloads its path after the new folder is stored, and the status is
  // read after the reload. Null clears the custom folder.
  const apply = async (customNodePath: string | null) => {
    await updateSettings({ customNodePath });
    await ipcClient.system.reloadEnvPath();
    await refresh();
  };
  const browse = useMutation({
    async mutationFn() {
      // There are three outcomes. A path is applied, a canceled dialog does nothing, and a folder
      // without a usable path shows an error that names it. That last case doesn't throw, so
      // onError is left for failures of the calls themselves.
      const { path, canceled, selectedPath } = await ipcClient.system.selectNodeFolder();
      if (path) {
        await apply(path);
        showSuccess(t("general.nodePathUpdated"));
      } else if (!canceled) showError(t("general.nodePathNotFound", { path: selectedPath ?? "" }));
    },
    onError: ({ message }) => showError(t("general.nodePathUpdateFailed", { message })),
  });
  const reset = useMutation({
    mutationFn: () => apply(null),
    onSuccess: () => showSuccess(t("general.resetToSystemNodePath")),
    onError: ({ message }) => showError(t("general.resetNodePathFailed", { message })),
  });
  // Comes after the hooks, since React needs the same hooks to run on each render.
  if (!settings) return null;

  const { customNodePath } = settings;
  return (
    <SettingRow
      tall
      label={t("general.nodePath")}
      description={<NodeLocation customPath={customNodePath ?? null} />}
    >
      <div className="flex gap-2">
        {customNodePath && (
          <Button variant="ghost" onClick={() => reset.mutate()}>
            {t("general.resetToDefault")}
          </Button>
        )}
        <Button busy={browse.isPending} onClick={() => browse.mutate()}>
          {t(browse.isPending ? "general.selecting" : "general.browseForNode")}
        </Button>
      </div>
    </SettingRow>
  );
}

function NodeLocation({ customPath }: { customPath: string | null }) {
  const { t } = useTranslator("settings");
  const { status, isChecking } = useNodeStatus();
  if (isChecking) return <Status variant="busy">{t("general.loading")}</Status>;

  // The version decides between the ok and warn looks. The path is chosen separately: the custom
  // one first, then the one from the status, then a text that says there is none.
  const version = status?.nodeVersion;
  return (
    <>
      {version ? (
        <Status variant="ok">{t("general.nodeConfigured")}</Status>
      ) : (
        t("general.nodeSelectFolder")
      )}
      <PathLine
        caption={t(customPath ? "general.customPath" : "general.systemPath")}
        path={customPath ?? status?.nodePath ?? t("general.systemPathUnavailable")}
      >
        {customPath && <Badge>{t("general.custom")}</Badge>}
        <Badge variant={version ? "ok" : "warn"}>{version ?? t("general.notFound")}</Badge>
      </PathLine>
    </>
  );
}
