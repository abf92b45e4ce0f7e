/*
 * Lets the user choose which Node.js runtime is preferred, and install, reinstall or remove the
 * managed one. Three mutations call the host and then fetch the node status again; installing and
 * removing also fetch the settings, because the host changes the preference itself. The
 * description shows the active runtime, and the install progress while an install is pending.
 */
import { useMutation } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { NodeInstallProgress } from "#ui/shared/node-install-progress.tsx";
import { RowWarning } from "./controls.tsx";
import { useNodeStatus } from "./use-node-status.ts";

type RuntimePreference = "system" | "managed";

/** Chooses between the system's Node.js and one that the product installs. */
export function NodeRuntimeSetting() {
  const { t } = useTranslator("settings");
  const { settings, updateSettings, refreshSettings } = useSettings();
  const { status, refresh } = useNodeStatus();
  // Stores the preference first, then has the host reload its path, and only then reads the
  // status, which would otherwise still describe the earlier runtime.
  const prefer = useMutation({
    async mutationFn(nodeRuntimePreference: RuntimePreference) {
      await updateSettings({ nodeRuntimePreference });
      await ipcClient.system.reloadEnvPath();
      await refresh();
    },
    onError: ({ message }) => showError(t("general.runtimePreferenceUpdateFailed", { message })),
  });
  // The refetch is part of the mutation, so the button stays busy and the success toast waits
  // until settings and status are up to date.
  const install = useMutation({
    async mutationFn() {
      await ipcClient.system.installManagedNode();
      // The host has made the new runtime the preferred one.
      await Promise.all([refreshSettings(), refresh()]);
    },
    onSuccess: () => showSuccess(t("general.managedNodeInstalled")),
    onError: ({ message }) => showError(message || t("general.managedNodeInstallFailed")),
  });
  const remove = useMutation({
    mutationFn: () => ipcClient.system.removeManagedNode(),
    // The host prefers the system's own by now, even if it could not delete the other.
    onSettled: () => Promise.all([refreshSettings(), refresh()]),
    onSuccess: () => showSuccess(t("general.managedNodeRemoved")),
    onError: ({ message }) => showError(message || t("general.managedNodeRemoveFailed")),
  });
  if (!settings) return null;

  // Until a status has arrived, the managed runtime counts as neither supported nor installed,
  // which disables its option and the install button and hides the remove button.
  const { managedNodeSupported = false, managedNodeInstalled = false } = status ?? {};
  return (
    <div data-testid="node-runtime-settings">
      <SettingRow
        tall
        label={t("general.nodeRuntime")}
        description={
          <>
            <ActiveRuntime />
            {install.isPending && <NodeInstallProgress className="mt-2" />}
          </>
        }
      >
        <Choice<RuntimePreference>
          aria-label={t("general.nodeRuntime")}
          value={settings.nodeRuntimePreference ?? "system"}
          onValueChange={(preference) => prefer.mutate(preference)}
          options={[
            { value: "system", label: t("general.runtimeSystem") },
            {
              value: "managed",
              label: t("general.runtimeManaged"),
              disabled: !managedNodeSupported,
            },
          ]}
        />
        <div className="flex flex-wrap gap-2">
          <Button
            busy={install.isPending}
            disabled={remove.isPending || !managedNodeSupported}
            onClick={() => install.mutate()}
          >
            {t(
              managedNodeInstalled ? "general.reinstallManagedNode" : "general.installManagedNode",
            )}
          </Button>
          {managedNodeInstalled && (
            <Button
              busy={remove.isPending}
              disabled={install.isPending}
              onClick={() => remove.mutate()}
            >
              {t("general.removeManagedNode")}
            </Button>
          )}
        </div>
      </SettingRow>
    </div>
  );
}

/**
 * Tells which runtime is active, and adds a warning for a system Node.js that is too old and a
 * line with the version of an installed managed one.
 */
function ActiveRuntime() {
  const { t } = useTranslator("settings");
  const { status, isChecking } = useNodeStatus();
  const describe = () => {
    // Tested before isChecking, so a known version stays on screen during a new check. For version
    // "v24.1.0" and source "managed" the text key is general.nodeRuntimeSource.managed; a missing
    // source counts as "system".
    if (status?.nodeVersion) {
      const source = t(`general.nodeRuntimeSource.${status.source ?? "system"}`);
      return t("general.nodeRuntimeActiveVersion", { version: status.nodeVersion, source });
    }
    // Without a version, a running check comes first, so that "not found" or "too old" isn't
    // claimed before there is an answer.
    if (isChecking) return t("general.loading");
    return t(status?.systemNodeTooOld ? "general.systemNodeTooOld" : "general.noUsableNodeFound");
  };
  return (
    <>
      <span className="text-3">{t("general.activeRuntime")}</span> {describe()}
      {status?.systemNodeTooOld && (
        <RowWarning>{t("general.systemNodeTooOldDescription")}</RowWarning>
      )}
      {status?.managedNodeInstalled && status.managedNodeVersion && (
        <p className="text-3">
          {t("general.managedRuntimeVersion", { version: status.managedNodeVersion })}
        </p>
      )}
    </>
  );
}
