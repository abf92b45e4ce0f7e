/*
 * Provides the app run manager to React and, when an app is deleted, lets it forget that app's
 * console and last reported snapshot.
 */
import { useMemo } from "react";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { AppRunRemoteManager } from "./manager.ts";

const appRun = createManagerProvider<AppRunRemoteManager>({
  name: "AppRunRemote",
  useOwnedManager: () => {
    const client = useRemoteMachineManager();
    // Listeners and consoles live in the manager, so it is replaced only along with its client.
    return useMemo(() => new AppRunRemoteManager(client), [client]);
  },
  useOnMount: (manager) => useEntityDeletedHandler("app", manager.disposeKey),
});

export const AppRunRemoteProvider = appRun.Provider;
export const useAppRunRemoteManager = appRun.useManager;
