/*
 * Gathers what is known about the installation, turns it into an issue and opens the form in the
 * external browser with its fields filled in. Each failure has a fallback, so that the user still
 * reaches a form: a bug report falls back to the bare form, a session report to the session id
 * alone. Model lookups go through the query cache and fetch only what it lacks.
 */
import { type QueryClient, useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useState } from "react";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { findModelInCatalog, modelsByProviderQuery } from "#ui/base/data/use-language-models.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { modelSelectionKey, withResolvedEffortLevel } from "#bridge/shared/model-effort.ts";
import { bugReport, type Issue, type ReportFacts, sessionReport } from "./reports.ts";

/** Opens issue forms that are filled in as far as the system can. */
export function useReports() {
  const queryClient = useQueryClient();
  // The chat id is read from the store at the time of the report, so the hook causes no render
  // when another chat is selected.
  const store = useStore();
  const { settings } = useSettings();
  const [isPreparing, setPreparing] = useState(false);

  const gatherFacts = async (): Promise<ReportFacts> => {
    // Both run at once. Only the debug information is essential: if it fails the whole gathering
    // rejects, while findModel turns failed queries into missing values.
    const [info, model] = await Promise.all([
      ipcClient.system.getSystemDebugInfo(),
      findModel(queryClient, settings, store.get(selectedChatIdAtom)),
    ]);
    return { info, settings, model };
  };

  const prepareBugReport = async () => {
    setPreparing(true);
    try {
      await openIssueForm(bugReport(await gatherFacts()));
    } catch (error) {
      console.error("Failed to prepare bug report:", error);
      // Reached when gathering fails and also when the filled-in form could not be opened.
      await ipcClient.system.openExternalUrl(buildSettings.newIssueUrl ?? "");
    } finally {
      // Runs after the fallback too, so the buttons stay busy until a form has been requested.
      setPreparing(false);
    }
  };

  const openSessionReportIssue = async (sessionId: string) => {
    // The catch covers the gathering alone; a failure to open the form goes on to the caller.
    const facts = await gatherFacts().catch((error: unknown) => {
      console.error("Failed to prepare session report:", error);
      return null;
    });
    await openIssueForm(sessionReport(sessionId, facts));
  };

  return { isPreparing, prepareBugReport, openSessionReportIssue };
}

async function openIssueForm({ title, labels, body }: Issue): Promise<void> {
  // URLSearchParams encodes the line breaks, # and & of the body, which would otherwise break up
  // the address. Several labels travel as one comma-separated field.
  const fields = new URLSearchParams({ title, labels: labels.join(","), body });
  await ipcClient.system.openExternalUrl(`${buildSettings.newIssueUrl}?${fields}`);
}

/** The model of the chat on screen, else the one that the user's next chat gets. */
async function findModel(
  queryClient: QueryClient,
  settings: UserSettings | null,
  chatId: number | null,
): Promise<ResolvedModelSelection | null> {
  // A report is worth sending without what can't be found out.
  const ofChat =
    chatId !== null &&
    (await queryClient
      .ensureQueryData({
        queryKey: queryKeys.chats.detail({ chatId }),
        queryFn: () => ipcClient.chat.getChat(chatId),
      })
      .catch(() => null));
  // A chat without a model of its own, like one that could not be loaded, falls through to the
  // settings.
  if (ofChat && ofChat.modelSelection) return ofChat.modelSelection;
  if (!settings) return null;

  const model = settings.selectedModel;
  const catalog = await queryClient.ensureQueryData(modelsByProviderQuery).catch(() => undefined);
  // The preference is looked up under the key of this very model, so an effort level chosen for
  // another one does not leak in.
  return withResolvedEffortLevel({
    model,
    catalogModel: findModelInCatalog(catalog, model),
    preferredEffortLevel: settings.modelEffortPreferences?.[modelSelectionKey(model)],
  });
}
