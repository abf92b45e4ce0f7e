import { keepPreviousData, queryOptions, useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/shell/query-keys.ts";

/** The host announces its own changes of a ledger; those of agents and people it does not see. */
export const ledgerPollMs = 5000;

export interface MissionRef {
  projectId: number | null;
  slug: string;
}

/** Without a project: the missions of all projects. */
export function useMissionList(projectId: number | undefined, { poll }: { poll: boolean }) {
  return useQuery({
    queryKey: queryKeys.missions.list({ projectId }),
    queryFn: () => ipcClient.mission.listMissions({ projectId: projectId ?? null }),
    placeholderData: keepPreviousData,
    staleTime: 0,
    refetchInterval: poll && ledgerPollMs,
  });
}

export const missionQuery = ({ projectId, slug }: MissionRef) =>
  queryOptions({
    queryKey: queryKeys.missions.detail({ projectId: projectId ?? undefined, slug }),
    queryFn: () => ipcClient.mission.getMission({ projectId, slug }),
  });

/** The host opens no file outside an app's media folder, so every "Open" shows the path instead. */
export function showInFolder(path: string): void {
  ipcClient.system.showItemInFolder(path).catch((error: unknown) => console.error(error));
}

export function formatTime(time: string): string {
  return new Date(time).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" });
}
