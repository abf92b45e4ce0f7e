/*
 * Fetches the names of leftover functions for the selected app and shows a banner while there are
 * some. Both buttons run the same mutation, with keep false to delete and true to dismiss, and the
 * list is then fetched again, which is what removes the banner.
 */
import { skipToken, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { CloudAlert } from "lucide-react";
import { memo } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { TipBanner } from "#ui/shared/notifications/tip-banner.tsx";

/** Asks what becomes of the edge functions that the selected app has deployed and then lost. */
export const LeftoverFunctionsBanner = memo(function LeftoverFunctionsBanner() {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  // The 0 merely fills the query key; without an app the query is skipped, so it is not sent to
  // the host.
  const appId = app?.id ?? 0;
  const queryKey = queryKeys.supabase.leftoverFunctions({ appId });
  // The empty default hides the banner while the list loads or when there is no Supabase project.
  const { data: functions = [] } = useQuery({
    queryKey,
    queryFn: app?.supabaseProjectId
      ? () => ipcClient.supabase.listLeftoverFunctions({ appId })
      : skipToken,
  });
  const names = functions.join(", ");
  const settle = useMutation({
    // Sends the names that the banner lists, so the answer covers what the user has read.
    mutationFn: (keep: boolean) =>
      ipcClient.supabase.settleLeftoverFunctions({ appId, names: functions, keep }),
    onSuccess: (_, keep) => {
      if (!keep) showSuccess(t("integrations.supabase.functionsDeleted", { names }));
    },
    // Runs after a failure too. Returning the promise keeps the mutation pending, and the delete
    // button disabled, until the list is fresh.
    onSettled: () => queryClient.invalidateQueries({ queryKey }),
    meta: { showErrorToast: true },
  });
  if (functions.length === 0) return null;
  return (
    <TipBanner
      variant="warning"
      icon={<CloudAlert />}
      message={t("integrations.supabase.leftoverFunctions", { names })}
      enableLabel={t("integrations.supabase.deleteFunctions")}
      enableDisabled={settle.isPending}
      onEnable={() => settle.mutate(false)}
      onSkip={() => settle.mutate(true)}
    />
  );
});
