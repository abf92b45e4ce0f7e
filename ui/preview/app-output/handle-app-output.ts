import { toast } from "sonner";
import type { AppOutputEvent } from "#bridge/contracts/misc.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { PackageManagerWarningManager } from "#ui/shared/app-run/package-manager-warnings.ts";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import type { PreviewConsoleStore } from "#ui/shared/app-run/console-store.ts";
import type { PreviewErrorFacade } from "#ui/shared/preview/frame/error-facade.ts";
import { showError, showInputRequiredToast } from "#ui/base/toasts/toasts.tsx";

type OutputType = AppOutputEvent["type"];

const syncToastIntervalMs = 30_000;
const errorTypes = new Set<OutputType>(["stderr", "client-error", "sync-error"]);
const typesWithoutEntry = new Set<OutputType>(["input-requested", "app-exit"]);

// Not translated: the host writes these when a restart or a rebuild begins.
const clearingMessages = new Set(["Restarting app...", "Rebuilding app after pnpm install..."]);

/** The line that tells where our proxy listens, which is nothing that the app says. */
const proxyLine = "[velkrin-studio-proxy-server]started=";

export interface AppOutputServices {
  previewConsole: PreviewConsoleStore;
  errors: Pick<PreviewErrorFacade, "setSyncError" | "clearSyncError">;
  setWarning: PackageManagerWarningManager["setWarning"];
  isSelected(appId: number): boolean;
  wantsReleaseAgeWarning(): boolean;
}

/** `handle` takes a batch of output of running apps into the window. */
export function createAppOutputHandler(services: AppOutputServices) {
  const { previewConsole, errors, setWarning, isSelected, wantsReleaseAgeWarning } = services;
  const syncToasts = new Map<number, { message: string; shownAt: number }>();
  /** The toast with the question for which each app's server waits. The next server knows nothing of it. */
  const questions = new Map<number, string | number>();
  const closeQuestion = (appId: number) => {
    const shown = questions.get(appId);
    if (shown !== undefined) toast.dismiss(shown);
    questions.delete(appId);
  };

  const effects: Partial<Record<OutputType, (event: AppOutputEvent) => void>> = {
    "input-requested"({ appId, message }) {
      if (!isSelected(appId)) return;
      const answer = (response: "y" | "n") =>
        void ipcClient.app
          .respondToAppInput({ appId, response })
          .catch((error: unknown) => console.error("Failed to respond to app input:", error));
      closeQuestion(appId);
      questions.set(appId, showInputRequiredToast(message, answer));
    },
    "app-exit": ({ appId }) => closeQuestion(appId),
    "sync-error"({ appId, message }) {
      const last = syncToasts.get(appId);
      const isRepeat = last?.message === message && Date.now() - last.shownAt < syncToastIntervalMs;
      if (isSelected(appId) && !isRepeat) {
        showError(message);
        syncToasts.set(appId, { message, shownAt: Date.now() });
      }
      errors.setSyncError(appId, message);
    },
    "sync-recovered"({ appId }) {
      syncToasts.delete(appId);
      errors.clearSyncError(appId);
    },
    "package-manager-warning"({ appId, message, warningKind: kind = "release-age" }) {
      if (kind === "pnpm-migration" || wantsReleaseAgeWarning())
        setWarning(appId, { kind, message });
    },
    // The window's console has the entry even when the host's log does not take it.
    "client-error": (event) => void ipcClient.misc.addLog(toEntry(event)).catch(() => {}),
  };

  const handle = (events: readonly AppOutputEvent[]): void => {
    const entriesByApp = new Map<number, ConsoleEntry[]>();
    for (const event of events) {
      const { type, appId, message } = event;
      if (type === "agent-lifecycle-started" || clearingMessages.has(message)) {
        previewConsole.clear(appId);
        entriesByApp.delete(appId);
      }
      effects[type]?.(event);
      if (typesWithoutEntry.has(type) || message.startsWith(proxyLine)) continue;
      const entries = entriesByApp.get(appId) ?? [];
      entries.push(toEntry(event));
      entriesByApp.set(appId, entries);
    }
    for (const [appId, entries] of entriesByApp) previewConsole.append(appId, entries);
  };
  /** The user would take it for one of the app that he sees. It comes again when he is back. */
  const closeOtherQuestions = () => {
    for (const appId of questions.keys()) if (!isSelected(appId)) closeQuestion(appId);
  };
  return { handle, closeOtherQuestions };
}

function toEntry({ type, message, appId, timestamp = Date.now() }: AppOutputEvent): ConsoleEntry {
  const level = errorTypes.has(type) ? "error" : "info";
  return { level, type: "server", message, appId, timestamp };
}
