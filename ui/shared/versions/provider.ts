import { useMemo } from "react";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { useEntityDeletedHandler } from "#ui/shell/services/entity-disposal.tsx";
import { VersionPreviewClient } from "./client.ts";

const versionPreview = createManagerProvider<VersionPreviewClient>({
  name: "VersionPreview",
  useOwnedManager: () => {
    const machines = useRemoteMachineManager();
    return useMemo(() => new VersionPreviewClient(machines), [machines]);
  },
  useOnMount: (client) => useEntityDeletedHandler("app", client.panes.disposeKey),
});

/** Gives views the version previews of all apps. */
export const VersionPreviewProvider = versionPreview.Provider;
export const useVersionPreviewManager = versionPreview.useManager;
