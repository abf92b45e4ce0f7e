/*
 * Provides the actions of the Node.js prompt: check, managed install, cancel and choice of a
 * folder. Apart from cancel, each ends in the same check when it succeeds, which reloads the path
 * and then refreshes the Node.js status. Two effects act without a click: a timer repeats the
 * check, and the managed install starts once if the settings allow it.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { atom, useStore } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

const checkIntervalMs = 4000;

/** The automatic install runs at most once in a window. */
const hasAutoInstalledAtom = atom(false);

/** The ways to get Node.js. While mounted, it keeps checking whether there is one now. */
export function useNodeSetup({ managedNodeSupported }: { managedNodeSupported: boolean }) {
  const { t } = useTranslator("home");
  const store = useStore();
  const queryClient = useQueryClient();
  const { settings, updateSettings } = useSettings();

  const checkAgain = async () => {
    // Comes first, so that the status is read with the reloaded path.
    await ipcClient.system.reloadEnvPath();
    await queryClient.invalidateQueries({ queryKey: queryKeys.system.nodejsStatus });
  };
  const check = useMutation({ mutationFn: checkAgain });
  // Separate from the check above, so the timer doesn't make the button for a manual check look
  // busy.
  const backgroundCheck = useMutation({ mutationFn: checkAgain });
  const install = useMutation({
    mutationFn: async () => {
      await ipcClient.system.installManagedNode();
      await queryClient.invalidateQueries({ queryKey: queryKeys.settings.user });
      await checkAgain();
    },
    onError: (error) => {
      if (isVelkrinStudioError(error) && error.kind === ErrorKind.UserCancelled) return;
      showError(error.message || t("preview.toolchain.failedInstallVelkrinstudioManaged"));
    },
  });
  const cancel = useMutation({
    mutationFn: async () => {
      await ipcClient.system.cancelManagedNodeInstall();
      // Stored, so the install doesn't start by itself again; the button still can start it.
      await updateSettings({ disablePreviewNodeAutoInstall: true });
    },
    onError: (error) => showError(error.message || t("preview.toolchain.failedCancelNodeJs")),
    // Puts the install back to idle, even if cancelling failed, so the prompt leaves its progress
    // step.
    onSettled: () => install.reset(),
  });
  const chooseFolder = useMutation({
    mutationFn: async () => {
      const { path, canceled, selectedPath } = await ipcClient.system.selectNodeFolder();
      if (path) {
        await updateSettings({ customNodePath: path });
        // Runs after the setting is saved. A cancelled dialog does nothing, and a folder without
        // Node.js gives an error.
        await checkAgain();
      } else if (!canceled)
        showError(t("preview.toolchain.couldNotFindNode", { selectedPath: selectedPath ?? "" }));
    },
    onError: (error) =>
      showError(t("preview.toolchain.errorSettingNodeJs", { error: String(error) })),
  });

  const onTick = useEffectEvent(() => {
    // Skips a tick while a check runs: one that lasts from second 4 to 14 skips those at 8 and 12,
    // and the next starts at 16.
    if (!backgroundCheck.isPending) backgroundCheck.mutate();
  });
  useEffect(() => {
    const timer = setInterval(onTick, checkIntervalMs);
    return () => clearInterval(timer);
  }, []);

  // Waits for the settings to load, or a stored refusal would be missed.
  const mayAutoInstall =
    managedNodeSupported && settings !== null && !settings.disablePreviewNodeAutoInstall;
  const startInstall = install.mutate;
  useEffect(() => {
    if (!mayAutoInstall || store.get(hasAutoInstalledAtom)) return;
    // Set before the start, so another run of this effect finds it and stops.
    store.set(hasAutoInstalledAtom, true);
    startInstall();
  }, [mayAutoInstall, store, startInstall]);

  return { check, install, cancel, chooseFolder };
}
