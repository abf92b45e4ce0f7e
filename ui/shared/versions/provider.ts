/*
 * Builds one VersionPreviewClient for the current remote machine manager and gives it to views
 * through a provider and a hook. The same provider carries the window's duties: dropping the pane
 * of a deleted app, following the selected app and reporting how operations ended.
 */
import { useStore } from "jotai";
import { useEffect, useMemo } from "react";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { VersionPreviewClient } from "./client.ts";
import { followSelectedApp } from "./follow-selected-app.ts";
import { useOperationResults } from "./use-operation-results.ts";

function useWindowDuties(client: VersionPreviewClient): void {
  const store = useStore();
  useEntityDeletedHandler("app", client.panes.disposeKey);
  // Returns what followSelectedApp returns as the cleanup, so a new client or store first ends the
  // old following.
  useEffect(() => followSelectedApp(client, store), [client, store]);
  useOperationResults();
}

const versionPreview = createManagerProvider<VersionPreviewClient>({
  name: "VersionPreview",
  useOwnedManager: () => {
    const machines = useRemoteMachineManager();
    return useMemo(() => new VersionPreviewClient(machines), [machines]);
  },
  useOnMount: useWindowDuties,
});

/** Gives views the version previews of all apps. */
export const VersionPreviewProvider = versionPreview.Provider;
export const useVersionPreviewManager = versionPreview.useManager;
