/*
 * Loads the collaborators of one app's repository and offers two mutations that change them. Both
 * mutations share a pair of handlers: a success shows a toast and loads the list again, while a
 * refusal shows its message and leaves the list as it was.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Who has access to the app's repository. Every outcome shows as a toast. */
export function useCollaborators(appId: number) {
  const { t } = useTranslator("home");
  const { data, error, isLoading, refetch } = useQuery({
    queryKey: queryKeys.github.collaborators({ appId }),
    queryFn: () => ipcClient.github.listCollaborators({ appId }),
    // The app may be linked to another repository next time.
    gcTime: 0,
  });
  // The effect below depends on this text and not on the error object, so a new render with the
  // same failure shows no second toast.
  const failure =
    error && t("integrations.githubCollaborator.failedLoad", { error: errorMessage(error) });
  useEffect(() => {
    if (failure) showError(failure);
  }, [failure]);

  // `name` is the username that was passed to the mutation, so the toast can say who was invited
  // or removed.
  const reporting = (done: "invited" | "removed") => ({
    onSuccess(_: void, name: string) {
      showSuccess(t(`integrations.githubCollaborator.${done}`, { name }));
      void refetch();
    },
    onError: (refusal: Error) => showError(errorMessage(refusal)),
  });
  const invite = useMutation({
    mutationFn: (username: string) => ipcClient.github.inviteCollaborator({ appId, username }),
    ...reporting("invited"),
  });
  const remove = useMutation({
    mutationFn: (username: string) => ipcClient.github.removeCollaborator({ appId, username }),
    ...reporting("removed"),
  });
  // The list is also empty while it loads and after a failed first load.
  return { collaborators: data ?? [], isLoading, invite, remove };
}
