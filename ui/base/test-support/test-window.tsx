/*
 * Mounts a component in a browser test inside its own router, jotai store and query cache, and
 * hands these back so that a test can drive or inspect them. The view sits in the root route,
 * while the address picks what the outlet below it shows. Invalidation messages from the host
 * bridge reach the same query client that the view reads from.
 */
import { QueryClient, QueryClientProvider, useQueryClient } from "@tanstack/react-query";
import {
  createMemoryHistory,
  createRootRoute,
  createRoute,
  createRouter,
  Outlet,
  RouterProvider,
} from "@tanstack/react-router";
import { createStore, Provider } from "jotai";
import { type FunctionComponent, useEffect } from "react";
import { render } from "vitest-browser-react";
import { TooltipLayer } from "#ui/kit/tooltip.tsx";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { QueryInvalidationConsumer } from "../data/query-invalidations.ts";
import { retryOnMount } from "../query-client.ts";
import { testWindowSessionId } from "./test-host.ts";

/** Renders a view with the providers of a window; `Page` is what the address shows. */
export async function renderInWindow(
  View: FunctionComponent,
  {
    path = "/",
    Page,
    store = createStore(),
    queryClient = new QueryClient({
      defaultOptions: { queries: { retry: false, retryOnMount } },
    }),
  }: {
    /**
     * Should lead to one of the three routes below, or `Page` has no place to show.
     */
    path?: string;
    Page?: FunctionComponent;
    /**
     * Pass one in to set atoms before the first render.
     */
    store?: ReturnType<typeof createStore>;
    /**
     * The default turns off retries, so a failing query reports its error at once instead of after
     * several delays.
     */
    queryClient?: QueryClient;
  } = {},
) {
  // As part of the root, the view stays mounted when a test navigates between the addresses.
  const rootRoute = createRootRoute({
    component: () => (
      <>
        <View />
        <Outlet />
        <TooltipLayer />
      </>
    ),
  });
  // The history lives in memory, so navigating leaves the address of the test page alone.
  const router = createRouter({
    routeTree: rootRoute.addChildren(
      ["/", "/chat", "/settings"].map((address) =>
        createRoute({ getParentRoute: () => rootRoute, path: address, component: Page }),
      ),
    ),
    history: createMemoryHistory({ initialEntries: [path] }),
  });
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <FollowInvalidations />
      <Provider store={store}>
        <RouterProvider router={router} />
      </Provider>
    </QueryClientProvider>,
  );
  return { screen, store, queryClient, router };
}

function FollowInvalidations() {
  const queryClient = useQueryClient();
  // What the subscription returns becomes the effect's cleanup, so unmounting or another client
  // ends it.
  useEffect(() => {
    // A test without a host has no bridge to listen to.
    if (!globalThis.hostBridge) return undefined;
    const consumer = new QueryInvalidationConsumer(queryClient, testWindowSessionId);
    return ipcClient.events.windowInfrastructure.onQueryInvalidations((message) =>
      consumer.consume(message),
    );
  }, [queryClient]);
  return null;
}
