import { useQuery } from "@tanstack/react-query";
import { atom, useAtomValue } from "jotai";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

const pollIntervalMs = 5000;
const firstLookBackMs = 10 * 60_000;

/** By project: the time of the newest entry that this window has taken. */
const edgeLogLastSeenAtom = atom(() => new Map<string, number>());

/** While mounted, brings the logs of the selected app's edge functions into its console. */
export function useSupabaseEdgeLogs(): void {
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  const lastSeen = useAtomValue(edgeLogLastSeenAtom);
  const { previewConsole } = useAppRunRemoteManager();
  const source = {
    appId: app?.id ?? 0,
    projectId: app?.supabaseProjectId ?? "",
    organizationSlug: app?.supabaseOrganizationSlug ?? null,
  };
  const { appId, projectId } = source;

  useQuery({
    queryKey: queryKeys.supabase.edgeLogs(source),
    async queryFn() {
      const now = Date.now();
      const timestampStart = lastSeen.get(projectId) ?? now - firstLookBackMs;
      const entries = await ipcClient.supabase.getEdgeLogs({ ...source, timestampStart });
      // Read again: a poll for another app of the project may have ended meanwhile.
      const seen = lastSeen.get(projectId);
      const unseen = entries.filter(({ timestamp }) => timestamp > (seen ?? 0));
      for (const entry of unseen) ipcClient.misc.addLog(entry).catch(() => {});
      previewConsole.append(appId, unseen);
      lastSeen.set(projectId, unseen.at(-1)?.timestamp ?? seen ?? now);
      return null;
    },
    enabled: projectId !== "",
    refetchInterval: pollIntervalMs,
    refetchOnWindowFocus: false,
    retry: false,
  });
}
