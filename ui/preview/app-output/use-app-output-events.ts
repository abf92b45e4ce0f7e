/*
 * Feeds the output of running apps into one handler for as long as the calling component is
 * mounted. Single events and batches take the same path, and a change of the selected app closes
 * the questions of the others.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useEffect } from "react";
import { shouldWarnPnpmMinimumReleaseAge } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { usePackageManagerWarningManager } from "#ui/shared/app-run/package-manager-warnings.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { userSettingsQuery } from "#ui/base/data/use-settings.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { createAppOutputHandler } from "./handle-app-output.ts";

/** The window's one listener for the output of running apps. */
export function useAppOutputEvents(): void {
  const { previewConsole } = useAppRunRemoteManager();
  const { errors } = usePreviewIframeManager();
  const { setWarning } = usePackageManagerWarningManager();
  const store = useStore();
  const queryClient = useQueryClient();

  // A new run builds a handler that remembers neither open questions nor recent sync toasts, so
  // the dependencies should keep their identity.
  useEffect(() => {
    const { handle, closeOtherQuestions } = createAppOutputHandler({
      previewConsole,
      errors,
      setWarning,
      // Read from the store at the time of the event: a hook's value would rebuild the handler
      // with each selection.
      isSelected: (appId) => store.get(selectedAppIdAtom) === appId,
      // Also read when needed; settings that are not in the cache yet count as null.
      wantsReleaseAgeWarning: () =>
        shouldWarnPnpmMinimumReleaseAge(
          queryClient.getQueryData(userSettingsQuery.queryKey) ?? null,
        ),
    });
    const { onAppOutput, onAppOutputBatch } = ipcClient.events.misc;
    const subscriptions = [
      onAppOutput((event) => handle([event])),
      onAppOutputBatch(handle),
      store.sub(selectedAppIdAtom, closeOtherQuestions),
    ];
    return () => subscriptions.forEach((unsubscribe) => unsubscribe());
  }, [previewConsole, errors, setWarning, store, queryClient]);
}
