import { useRef } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { clampConsoleEntry, type ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { LogLine } from "./log-entries.ts";

const batchMs = 50;

/** Both logs hold 1000 entries, so older ones of a batch would be pushed out at once. */
const maxBatch = 1000;

/**
 * `log` writes to the app's console and to the host's log, which the agent reads. Lines go in batches:
 * a page that logs in a loop must not stall the window.
 */
export function usePageLog(appId: number) {
  const { previewConsole } = useAppRunRemoteManager();
  const { t } = useTranslator("home");
  const batch = useRef<ConsoleEntry[]>([]);
  const pauseMs = useRef(batchMs);

  const flush = () => {
    const entries = batch.current.splice(0);
    // In a flood, most lines of a longer batch are pushed out before they cost anything.
    pauseMs.current = Math.max(batchMs, Math.min(entries.length, maxBatch));
    // The debug lines of build tools are for the agent. A browser doesn't show them by itself, either.
    previewConsole.append(
      appId,
      entries.filter(({ message }) => !message.startsWith("[DEBUG]")),
    );
    // The console has the entry even when the host's log does not take it.
    for (const entry of entries.slice(-maxBatch)) ipcClient.misc.addLog(entry).catch(() => {});
  };
  return {
    log(line: LogLine) {
      const entry = clampConsoleEntry({ ...line, appId, timestamp: Date.now() });
      if (batch.current.push(entry) === 1) setTimeout(flush, pauseMs.current);
    },
    /** The error of a former page would seem to be that of this one, as long as nothing follows it. */
    noteLoad() {
      const last = previewConsole.getSnapshot(appId).at(-1);
      if (last?.type !== "client" || last.level !== "error") return;
      const message = t("preview.page.pageLoadedAgain");
      const entry = {
        appId,
        type: "client",
        level: "info",
        message,
        timestamp: Date.now(),
      } as const;
      previewConsole.append(appId, [entry]);
    },
  };
}
