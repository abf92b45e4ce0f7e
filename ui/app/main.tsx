/*
 * Starts the window: it subscribes to shell events, preloads the page's code, starts telemetry if
 * consent is mirrored, and then renders the app. The import of the first requests stands at the
 * top because modules run in the order of their imports.
 */
import "./first-requests.ts";
import { QueryClientProvider } from "@tanstack/react-query";
import { Provider as StateProvider } from "jotai";
import { createRoot } from "react-dom/client";
import { HostMachinesProvider } from "./host-machines-provider.tsx";
import { EntityDisposalProvider } from "#ui/base/services/entity-disposal.tsx";
import { subscribeShellEvents } from "#ui/base/services/shell-events.ts";
import { AppRoot } from "./app-root.tsx";
import { preloadCurrentPage } from "./routes/router.tsx";
import { queryClient } from "#ui/base/query-client.ts";
import { windowStateStore } from "#ui/base/state/store.ts";
import {
  identifyTelemetryUser,
  readMirroredTelemetryConsent,
  readMirroredTelemetryUserId,
  startTelemetry,
} from "#ui/base/telemetry/telemetry.ts";

console.log("Running in mode:", import.meta.env.MODE);
subscribeShellEvents();
// Comes before the render, so that the page's code is already on its way while React starts.
preloadCurrentPage();
if (readMirroredTelemetryConsent()) {
  startTelemetry();
  identifyTelemetryUser(readMirroredTelemetryUserId());
}

// The store is passed in rather than made by the provider, because the router writes to the same
// `windowStateStore` outside React.
createRoot(document.getElementById("root")!).render(
  <QueryClientProvider client={queryClient}>
    <StateProvider store={windowStateStore}>
      <EntityDisposalProvider>
        <HostMachinesProvider>
          <AppRoot />
        </HostMachinesProvider>
      </EntityDisposalProvider>
    </StateProvider>
  </QueryClientProvider>,
);
