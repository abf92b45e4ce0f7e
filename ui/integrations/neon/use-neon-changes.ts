/*
 * Holds the mutations that change an app's link to Neon or forget the account, together with their
 * toasts and cache updates. The changes of an app share one path on success: a toast, then a
 * refetch of the apps that the mutation waits for, then a refetch of the Neon data that it does
 * not wait for. A component that calls these hooks gets mutation state of its own, so a change
 * pending in one component does not show as pending in another.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Forgets the user's Neon account. Apps keep their links. */
export function useDisconnectNeonAccount() {
  const { t } = useTranslator("home");
  const { updateSettings } = useSettings();
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: () => updateSettings({ neon: undefined }),
    // Removing drops the cached list at once, whereas invalidating would keep showing it until a
    // refetch is done.
    onSuccess() {
      // The next account has other projects.
      queryClient.removeQueries({ queryKey: queryKeys.neon.projects });
      showSuccess(t("integrations.neon.disconnected"));
    },
    onError: () => showError(t("integrations.neon.failedDisconnect")),
  });
}

/** The changes of an app's Neon database. Each reports its outcome in a toast. */
export function useNeonChanges(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();

  /** Stays pending until the app shows the change; what Neon has to say may take longer. */
  const confirm = (text: string, warning?: string) => {
    showSuccess(text);
    if (warning) showWarning(warning);
    // The promise is returned because TanStack Query awaits what onSuccess returns before it ends
    // the pending state. The Neon queries follow the apps, so they refetch when the new link is
    // already in the app data.
    return queryClient.invalidateQueries({ queryKey: queryKeys.apps.all }).then(() => {
      void queryClient.invalidateQueries({ queryKey: queryKeys.neon.all });
    });
  };
  // Spread into both linkProject and createProject, since creating a project also connects it to
  // the app.
  const linking = {
    onSuccess: ({ warning }: { warning?: string }) =>
      confirm(t("integrations.neon.projectConnected"), warning),
    onError: ({ message: error }: Error) =>
      showError(t("integrations.neon.failedConnectProject", { error })),
  };

  /** Returns a warning, if any: a failure here does not undo the disconnect. */
  const removeFromVercel = () =>
    ipcClient.vercel.removeNeonEnvVars({ appId }).then(
      ({ warning }) => warning,
      (error: unknown) => {
        // This handler turns the rejection into a resolved warning text. If it rethrew,
        // unlinkProject would report a failed disconnect although the link is already gone.
        console.error("Failed to remove the Neon variables from Vercel:", error);
        return t("integrations.neon.failedRemoveVercelEnvVars");
      },
    );

  return {
    linkProject: useMutation({
      mutationFn: (projectId: string) => ipcClient.neon.setAppProject({ appId, projectId }),
      ...linking,
    }),
    createProject: useMutation({
      mutationFn: (name: string) => ipcClient.neon.createProject({ appId, name }),
      ...linking,
    }),
    switchBranch: useMutation({
      // branchName is not sent. It travels in the variables so that onSuccess can name the branch
      // in its toast.
      mutationFn: ({ branchId }: { branchId: string; branchName: string }) =>
        ipcClient.neon.setActiveBranch({ appId, branchId }),
      onSuccess: ({ warning }, { branchName }) =>
        confirm(
          `${t("integrations.neon.branchSwitched")}: ${branchName}. ${t("integrations.neon.envUpdated")}`,
          warning,
        ),
      onError: ({ message: error }) => showError(t("integrations.neon.failedSetBranch", { error })),
    }),
    setEmailVerification: useMutation({
      mutationFn: (requireEmailVerification: boolean) =>
        ipcClient.neon.updateEmailVerification({ appId, requireEmailVerification }),
      // The second argument is the value passed to mutate, so the message follows what was
      // requested and not what the host answered.
      onSuccess: (_, isRequired) =>
        confirm(t(`integrations.neon.emailVerification${isRequired ? "Enabled" : "Disabled"}`)),
      onError: ({ message: error }) =>
        showError(t("integrations.neon.failedUpdateEmailVerification", { error })),
    }),
    unlinkProject: useMutation({
      async mutationFn({ alsoFromVercel }: { alsoFromVercel: boolean }) {
        // The link goes first: if this call rejects, the Vercel variables are left alone and the
        // mutation fails as a whole.
        const { warning } = await ipcClient.neon.unsetAppProject({ appId });
        const vercelWarning = alsoFromVercel && (await removeFromVercel());
        // Drops undefined, false and empty parts before joining. "A" with false gives "A", "A"
        // with "B" gives "A B", and no warnings give an empty string, for which confirm shows no
        // second toast.
        return [warning, vercelWarning].filter(Boolean).join(" ");
      },
      onSuccess: (warning) => confirm(t("integrations.neon.projectDisconnected"), warning),
      onError: () => showError(t("integrations.neon.failedDisconnectProject")),
    }),
  };
}
