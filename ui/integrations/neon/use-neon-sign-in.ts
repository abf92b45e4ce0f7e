/*
 * Supplies the shared sign-in flow with what is particular to Neon: the call for a fake connection
 * and the work after a connection succeeds.
 */
import { useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useSignIn } from "../database/use-sign-in.ts";

export function useNeonSignIn(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { refreshSettings } = useSettings();
  const { refreshApp } = useApp(appId);
  return useSignIn("neon", {
    fakeConnect: () => ipcClient.neon.fakeConnect(),
    // The steps are awaited in turn: settings and app are refreshed first, so the Neon queries
    // refetch last, against the new account.
    async onConnected() {
      showSuccess(t("integrations.neon.connectedSuccess"));
      await refreshSettings();
      await refreshApp();
      await queryClient.invalidateQueries({ queryKey: queryKeys.neon.all });
    },
  });
}
