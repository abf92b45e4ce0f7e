/*
 * Toggles the favourite state of an app through the host and reports the result in a toast. The
 * star changes only after the host has answered, so a failure has nothing to undo.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Makes an app a favourite, or no longer one, and says so. */
export function useToggleAppFavorite() {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { mutate, isPending } = useMutation({
    // Only the id is sent; the new state is the host's answer, not a local flip.
    mutationFn: async (appId: number) => (await ipcClient.app.addToFavorite({ appId })).isFavorite,
    onSuccess: (isFavorite, appId) => {
      // If the list has not been loaded, apps is undefined and stays so.
      queryClient.setQueryData<readonly AppListItem[]>(queryKeys.apps.all, (apps) =>
        apps?.map((app) => (app.id === appId ? { ...app, isFavorite } : app)),
      );
      showSuccess(t("navigation.data.appFavoriteStatusUpdated"));
    },
    // An empty message counts as none here, hence || and not ??.
    onError: (failure) =>
      showError(errorMessage(failure) || t("navigation.data.failedUpdateFavoriteStatus")),
  });
  return {
    toggleFavorite: mutate as (appId: number) => void,
    isLoading: isPending,
  };
}
