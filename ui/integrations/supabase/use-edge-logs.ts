/*
 * Polls Supabase for the edge function logs of the selected app's project, and adds new entries
 * both to the stored log and to the preview console. The query is used as a timer: its result is
 * always null, and the entries leave through `append`. Two maps outlive the component and keep, by
 * project, how far the logs were taken and which failure was shown, so remounting repeats neither.
 */
import { useQuery } from "@tanstack/react-query";
import { atom, useAtomValue } from "jotai";
import type { AppLogEntry } from "#bridge/contracts/misc.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

const pollIntervalMs = 5000;
/**
 * Ten minutes, used for a project from which nothing has been taken yet.
 */
const firstLookBackMs = 10 * 60_000;

/** By project: the time of the newest entry that this window has taken. */
const edgeLogLastSeenAtom = atom(() => new Map<string, number>());

/** By project: the failure that the console shows already. */
const edgeLogFailureAtom = atom(() => new Map<string, string>());

/** While mounted, brings the logs of the selected app's edge functions into its console. */
export function useSupabaseEdgeLogs(): void {
  const { t } = useTranslator("home");
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  // Both maps are changed in place and never set through the atom, so recording a poll doesn't
  // render anything again.
  const lastSeen = useAtomValue(edgeLogLastSeenAtom);
  const shownFailures = useAtomValue(edgeLogFailureAtom);
  const { previewConsole } = useAppRunRemoteManager();
  const source = {
    appId: app?.id ?? 0,
    projectId: app?.supabaseProjectId ?? "",
    organizationSlug: app?.supabaseOrganizationSlug ?? null,
  };
  const { appId, projectId } = source;

  const append = (entries: AppLogEntry[]) => {
    // A failure to store an entry is ignored, and the entry still reaches the console.
    for (const entry of entries) ipcClient.misc.addLog(entry).catch(() => {});
    previewConsole.append(appId, entries);
  };
  const showFailure = (error: unknown) => {
    const message = t("integrations.supabase.logsAppsEdgeFunctions", {
      error: errorMessage(error),
    });
    // Polling goes on during an outage, so without this check the same message would be added
    // every five seconds.
    if (shownFailures.get(projectId) === message) return;
    shownFailures.set(projectId, message);
    append([{ appId, type: "edge-function", level: "error", message, timestamp: Date.now() }]);
  };

  useQuery({
    queryKey: queryKeys.supabase.edgeLogs(source),
    async queryFn() {
      const now = Date.now();
      const timestampStart = lastSeen.get(projectId) ?? now - firstLookBackMs;
      const entries = await ipcClient.supabase
        .getEdgeLogs({ ...source, timestampStart })
        .catch(showFailure);
      // `showFailure` returns undefined, so a failed poll ends here. The last seen time stays as
      // it was, and the next poll asks from the same start.
      if (!entries) return null;
      // After a success the same failure counts as new and is shown again.
      shownFailures.delete(projectId);
      // Read again: a poll for another app of the project may have ended meanwhile.
      const seen = lastSeen.get(projectId);
      // With 2000 seen, entries at 1500, 2000 and 2600 leave just the last, and 2600 is stored.
      // The last entry is taken as the newest, so the entries must come in ascending order.
      const unseen = entries.filter(({ timestamp }) => timestamp > (seen ?? 0));
      append(unseen);
      lastSeen.set(projectId, unseen.at(-1)?.timestamp ?? seen ?? now);
      return null;
    },
    enabled: projectId !== "",
    refetchInterval: pollIntervalMs,
    refetchOnWindowFocus: false,
    retry: false,
  });
}
