/*
 * Ends one app's actor by its key, or the whole machine when all apps go; both return the host's
 * promise for the caller to await.
 */
import { gitHubOpsActorKey } from "#bridge/shared/machines/github-ops.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";

const machineId = "github_ops";

/** Ends the actors of apps that are deleted. */
export const gitHubOpsAppDisposer = {
  disposeApp: (appId: number): Promise<void> =>
    mainActorHost.disposeKey(machineId, gitHubOpsActorKey(appId), "entity-deletion"),
  disposeAllApps: (): Promise<void> => mainActorHost.disposeMachine(machineId),
};
