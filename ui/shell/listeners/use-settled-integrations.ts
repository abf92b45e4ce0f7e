import { useStore } from "jotai";
import { useEffect } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { withoutEntry } from "#ui/base/state/collections.ts";
import { integrationProviderChoiceAtom } from "#ui/base/state/integrations.ts";

/** Forgets which database the user was choosing, once the request for it has been settled. */
export function useSettledIntegrations(): void {
  const store = useStore();
  useEffect(
    () =>
      ipcClient.events.userInput.onSettled(({ requestId }) =>
        store.set(integrationProviderChoiceAtom, (choices) => withoutEntry(choices, requestId)),
      ),
    [store],
  );
}
