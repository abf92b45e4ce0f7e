/*
 * Compares the database that the selected chat waits for with the one that the selected app is
 * connected to, and answers the request once they match. The request comes from the pending ones
 * by chat id, the connection from the app's details. `handleContinue` sends the answer through the
 * window's request store, and changes the view only after the host accepted it.
 */
import { useAtomValue, useStore } from "jotai";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { withoutEntry } from "#ui/base/state/collections.ts";
import {
  type DatabaseProvider,
  integrationProviderChoiceAtom,
} from "#ui/base/state/integrations.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import {
  usePendingIntegrationRequests,
  useRespondingRequestIds,
  useUserInputRequestStore,
} from "./user-input/use-user-input.ts";

/**
 * Supabase is checked first: an app with both ids counts as `supabase`.
 */
function connectedDatabaseProvider(
  app: Pick<AppDetails, "supabaseProjectId" | "neonProjectId"> | undefined,
): DatabaseProvider | null {
  if (app?.supabaseProjectId) return "supabase";
  return app?.neonProjectId ? "neon" : null;
}

/** The database that the selected chat waits for, and the step that reports it as connected. */
export function useIntegrationContinue() {
  const store = useStore();
  const requests = useUserInputRequestStore();
  const chatId = useAtomValue(selectedChatIdAtom);
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  const pendingByChat = usePendingIntegrationRequests();
  const responding = useRespondingRequestIds();

  const pendingIntegration = chatId === null ? undefined : pendingByChat.get(chatId);
  const provider = pendingIntegration?.provider;
  const completedProvider = connectedDatabaseProvider(app);
  // Without a pending request this compares `undefined` with a provider or `null`, so it is false.
  const canContinue = provider === completedProvider;
  const isSubmitting =
    pendingIntegration !== undefined && responding.has(pendingIntegration.requestId);

  const handleContinue = async () => {
    // Checked again here, so that a second call while the answer is under way sends nothing.
    if (!pendingIntegration || !canContinue || isSubmitting) return;
    const { requestId } = pendingIntegration;
    // The store has shown the error of an answer that was not accepted.
    if (!(await requests.respond(requestId, { kind: "integration", provider, completed: true })))
      return;
    // Reached only after an accepted answer; a failed one leaves the choice and the preview mode
    // as they were.
    store.set(integrationProviderChoiceAtom, (choices) => withoutEntry(choices, requestId));
    store.set(previewModeAtom, "preview");
  };

  return {
    pendingIntegration,
    provider,
    completedProvider,
    canContinue,
    isSubmitting,
    handleContinue,
  };
}
