import { queryOptions } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

export const appUpgradesQuery = (appId: number) =>
  queryOptions({
    queryKey: queryKeys.appUpgrades.byApp({ appId }),
    queryFn: () => ipcClient.upgrade.getAppUpgrades({ appId }),
  });

/** Lets the elements of an app's pages tell where they stand in its source. */
export const componentTaggerUpgrade = "component-tagger";
