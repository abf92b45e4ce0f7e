/*
 * Sends the Neon configuration of the chosen branch type to Vercel, then offers a deployment. The
 * mutation's result is the row's only state: a pushed result swaps the sync button for the deploy
 * button, and resetting the mutation swaps it back.
 */
import { useMutation } from "@tanstack/react-query";
import { Upload } from "lucide-react";
import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DeployButton } from "../vercel/deploy-button.tsx";

interface VercelSyncRowProps {
  appId: number;
  branchType: DatabaseBranchType;
  disabled: boolean;
}

export function VercelSyncRow({ appId, branchType, disabled }: VercelSyncRowProps) {
  const { t } = useTranslator("home");
  const sync = useMutation({
    mutationFn: () => ipcClient.vercel.syncNeonConfig({ appId, branchType }),
    // A call that resolves can still have failed: `envPushed` decides that first. A warning then
    // means an error if nothing was pushed, but only a caution beside a push that worked.
    onSuccess({ envPushed, warning }) {
      if (!envPushed) showError(warning ?? t("integrations.database.syncError"));
      else if (warning) showWarning(warning);
      else showSuccess(t("integrations.database.syncSuccess"));
    },
    onError: (error) => showError(error.message),
  });
  // This view lasts until a deployment starts. `sync.reset` then clears `data`, and the sync
  // button returns.
  if (sync.data?.envPushed)
    return (
      <div className="flex items-center gap-3 border-b pb-3">
        <p className="min-w-0 flex-1 text-small text-2">{t("integrations.database.syncCounts")}</p>
        <DeployButton appId={appId} onStarted={sync.reset} />
      </div>
    );
  return (
    <div className="flex items-center gap-3 border-b pb-3">
      <p className="min-w-0 flex-1 text-small text-2">
        {t("integrations.database.syncToVercelHelp")}
      </p>
      <Button size="sm" busy={sync.isPending} disabled={disabled} onClick={() => sync.mutate()}>
        {!sync.isPending && <Upload />}
        {t(`integrations.database.${sync.isPending ? "syncing" : "syncToVercel"}`)}
      </Button>
    </div>
  );
}
