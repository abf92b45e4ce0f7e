import { keepPreviousData, queryOptions, useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import type { Formats } from "#ui/base/translations/formats.ts";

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

export function showInFolder(path: string): void {
  ipcClient.system.showItemInFolder(path).catch((error: unknown) => console.error(error));
}

/** A worker wrote the file, so the host opens only harmless types; others show in their folder. */
export function openInSystemEditor(path: string): void {
  ipcClient.system.openFilePath(path).catch(() => showInFolder(path));
}

export const formatTime = (format: Formats, time: string): string =>
  format.date(new Date(time), { hour: "2-digit", minute: "2-digit" });
