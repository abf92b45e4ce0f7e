/*
 * Opens the preview panel for an app when no Node.js version is known.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { nodejsStatusQuery } from "#ui/base/data/nodejs-status.ts";
import { isPreviewOpenAtom, previewModeAtom } from "#ui/base/state/panels.ts";

/** Without Node.js the preview panel says how to get it. The function returns whether it opened it. */
export function useOpenPreviewIfNodeSetupRequired() {
  const queryClient = useQueryClient();
  const store = useStore();
  return async (appId: number | null | undefined): Promise<boolean> => {
    if (!appId || store.get(previewModeAtom) !== "preview") return false;
    try {
      if ((await queryClient.fetchQuery(nodejsStatusQuery)).nodeVersion) return false;
    } catch (error) {
      // When the check fails, a version found earlier still counts and the panel stays closed.
      // Without one the failure is logged and treated like a missing Node.js.
      if (queryClient.getQueryData(nodejsStatusQuery.queryKey)?.nodeVersion) return false;
      console.error("Failed to check Node.js status before opening preview setup:", error);
    }
    store.set(isPreviewOpenAtom, true);
    return true;
  };
}
