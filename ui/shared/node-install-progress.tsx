/*
 * Shows a progress bar that follows the install events sent over the bridge.
 */
import { useEffect, useState } from "react";
import type { ManagedNodeInstallProgress } from "#bridge/contracts/system.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Progress } from "#ui/kit/progress.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** How far the install of our own Node.js is. */
export function NodeInstallProgress({ className }: { className?: string }) {
  const { t } = useTranslator("settings");
  const [progress, setProgress] = useState<ManagedNodeInstallProgress>();
  // The effect returns what the subscription call returns, which React runs as cleanup on unmount;
  // the empty list keeps it to one subscription per mount.
  useEffect(() => ipcClient.events.system.onManagedNodeInstallProgress(setProgress), []);
  // Until the first event arrives, the bar stands at 0 in the "starting" phase.
  const percent = progress?.percent ?? 0;
  const phase = t(`general.managedNodeInstallPhases.${progress?.phase ?? "starting"}`);
  return (
    <Progress
      className={className}
      value={percent}
      label={t("general.installProgress", { phase, percent })}
    />
  );
}
