/*
 * A button that starts a Vercel deployment of the app and then has the list of deployments fetched
 * again. The outcome is told by toasts, so the button needs no room for messages beside it.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { Rocket } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Publishes what GitHub has; a refusal says why. */
export function DeployButton({ appId, onStarted }: { appId: number; onStarted?: () => void }) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const deploy = useMutation({
    mutationFn: () => ipcClient.vercel.deploy({ appId }),
    async onSuccess() {
      // The caller hears of the start first, before the wait for the list.
      onStarted?.();
      showSuccess(t("integrations.database.deploymentStarted"));
      // Awaited, so the button stays busy until the list on display has been refetched.
      await queryClient.invalidateQueries({ queryKey: queryKeys.vercel.deployments({ appId }) });
    },
    meta: { showErrorToast: true },
  });
  return (
    <Button size="sm" busy={deploy.isPending} onClick={() => deploy.mutate()}>
      {!deploy.isPending && <Rocket />}
      {t("integrations.database.deployNow")}
    </Button>
  );
}
