/*
 * Listens for requests for the user's input. One of the kind "integration" leads to a desktop
 * notification, unless the window has the focus or the user has not turned notifications on. Once
 * a request is settled, the provider that was chosen under its id is removed from the shared atom.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useEffect } from "react";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { userSettingsQuery } from "#ui/base/data/use-settings.ts";
import { withoutEntry } from "#ui/base/state/collections.ts";
import { integrationProviderChoiceAtom } from "#ui/base/state/integrations.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { notifyIfUnfocused } from "./notify-if-unfocused.ts";

/** Calls the user back when a turn waits for a database to be set up. */
export function useIntegrationRequestNotifications(): void {
  const store = useStore();
  const queryClient = useQueryClient();

  useEffect(() => {
    const { userInput } = ipcClient.events;
    const ends = [
      userInput.onRequested(({ kind, requestId }) => {
        if (kind !== "integration") return;
        // The app and the settings are read when the event comes, not at render, so the listeners
        // need not be set up anew when either changes. Settings that have not loaded give null,
        // and then nothing is shown.
        notifyIfUnfocused({
          appId: store.get(selectedAppIdAtom),
          queryClient,
          settings: queryClient.getQueryData<UserSettings>(userSettingsQuery.queryKey) ?? null,
          body: String(phrase("home:shell.listeners.databaseIntegrationSetupNeeds")),
          tag: requestId,
          requireInteraction: true,
        });
      }),
      userInput.onSettled(({ requestId }) =>
        store.set(integrationProviderChoiceAtom, (choices) => withoutEntry(choices, requestId)),
      ),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [store, queryClient]);
}
