/*
 * Starts a window and then hands it to the router. `bootstrapWindow` repeats `requestSession`
 * until it succeeds, `adoptSession` puts the answer into the store, and then `isBootstrapped` lets
 * the router render. The effects for the window's infrastructure, the user's input requests and
 * the drafts wait for the same flag; those for telemetry, presses and attachments run from the
 * first mount.
 */
import { RouterProvider } from "@tanstack/react-router";
import { useStore } from "jotai";
import { useEffect, useState } from "react";
import type { WindowBootstrap } from "#bridge/contracts/window-infrastructure.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { getUserInputRequestStore } from "#ui/shared/user-input/request-store.ts";
import { allChatsQuery } from "#ui/shell/chat-tabs/session.ts";
import { wireWindowInfrastructure } from "#ui/shell/infrastructure/wire.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { keepAttachments } from "./keep-attachments.ts";
import { keepDrafts, showDrafts } from "./keep-drafts.ts";
import { appRouter } from "./routes/router.tsx";
import { useEntityDisposal } from "#ui/base/services/entity-disposal.tsx";
import { telemetryEventBus } from "#ui/base/services/shell-events.ts";
import { keepPresses } from "#ui/base/services/steady-presses.ts";
import { appsQuery } from "#ui/base/data/use-apps.ts";
import { userSettingsQuery } from "#ui/base/data/use-settings.ts";
import { forwardHostTelemetryEvent, getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { showLanguage } from "#ui/base/translations/translator.ts";
import { adoptSession } from "./adopt-session.ts";
import { bootstrapWindow } from "./bootstrap.ts";
import { queryClient } from "#ui/base/query-client.ts";

/** Shows nothing until the host has named this window's session; then the page of the address. */
export function AppRoot() {
  const [isBootstrapped, setBootstrapped] = useState(false);
  const store = useStore();
  const entityDisposal = useEntityDisposal();
  const chatStreams = useChatStreamManager();

  useEffect(
    () => appRouter.subscribe("onResolved", () => getTelemetry().capture("navigation")),
    [],
  );
  useEffect(() => telemetryEventBus.subscribe(forwardHostTelemetryEvent), []);
  useEffect(keepPresses, []);
  useEffect(
    () =>
      bootstrapWindow(
        () => requestSession(store),
        (session) => {
          // Comes before the flag, so that the router's first render already finds the restored
          // tabs.
          adoptSession(session, store);
          setBootstrapped(true);
        },
      ),
    [store],
  );
  useEffect(() => {
    if (!isBootstrapped) return undefined;
    return wireWindowInfrastructure({
      ipcClient,
      store,
      queryClient,
      entityDisposal,
      chatStreams,
      // A function rather than a value: the path is read when it is needed, and a navigation
      // doesn't wire everything anew.
      getPath: () => appRouter.state.location.pathname,
      onNavigated: (listener) => appRouter.subscribe("onResolved", listener),
    });
  }, [isBootstrapped, store, entityDisposal, chatStreams]);
  useEffect(
    () => (isBootstrapped ? getUserInputRequestStore({ store }).start() : undefined),
    [isBootstrapped, store],
  );
  // By the time the flag is set, `showDrafts` has run or its request has failed, so keeping drafts
  // doesn't begin before the host's have arrived.
  useEffect(() => (isBootstrapped ? keepDrafts(store) : undefined), [isBootstrapped, store]);
  useEffect(() => keepAttachments(store, entityDisposal), [store, entityDisposal]);

  return isBootstrapped ? <RouterProvider router={appRouter} /> : null;
}

/** Asks at once for all that the frame shows, so that it is rendered whole and nothing in it jumps. */
async function requestSession(store: WindowStateStore): Promise<WindowBootstrap> {
  // These requests start before the session is asked for and run beside it. None of them rejects:
  // two end in a `catch`, and `prefetchQuery` swallows its errors. So a failed one doesn't keep
  // the window empty, and only a failed `bootstrap` leads to another attempt, which asks for all
  // of them again.
  const shown = [
    queryClient
      .fetchQuery(userSettingsQuery)
      .then(({ language }) => showLanguage(language))
      .catch(() => {}),
    queryClient.prefetchQuery(allChatsQuery),
    queryClient.prefetchQuery(appsQuery),
    ipcClient.chat
      .getDrafts()
      .then((drafts) => showDrafts(store, drafts))
      .catch(console.error),
  ];
  const session = await ipcClient.windowInfrastructure.bootstrap({});
  await Promise.all(shown);
  return session;
}
