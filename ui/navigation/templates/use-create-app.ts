/*
 * Wraps the request that creates an app in a mutation and marks the cached lists as stale
 * afterwards. A blank name is rejected before the host is asked.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Creates an app from the template that the settings name; the caller shows a failure. */
export function useCreateApp() {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { mutateAsync, isPending, error } = useMutation({
    mutationFn: async ({ name }: { name: string }) => {
      if (name.trim() === "")
        throw new VelkrinStudioError(
          t("navigation.templates.appNameRequired"),
          ErrorKind.Validation,
        );
      // The name goes out as typed: " Tide Times " passes the check and keeps its spaces.
      return ipcClient.app.createApp({ name });
    },
    onSuccess: () => {
      // Not awaited, so `createApp` resolves without waiting for the lists to load again.
      void queryClient.invalidateQueries({ queryKey: queryKeys.apps.all });
      void queryClient.invalidateQueries({ queryKey: queryKeys.chats.all });
    },
  });
  return { createApp: mutateAsync, isCreating: isPending, error };
}
