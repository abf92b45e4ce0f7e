/*
 * Renders a view under a query client, a jotai store and a router with its history in memory, and
 * hands all of them back with the screen, so that a test can change and inspect what the view
 * uses. The view belongs to the root route, so it stays mounted while a navigation changes the
 * page in the outlet.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import {
  createMemoryHistory,
  createRootRoute,
  createRoute,
  createRouter,
  Outlet,
  RouterProvider,
} from "@tanstack/react-router";
import { createStore, Provider } from "jotai";
import type { FunctionComponent } from "react";
import { render } from "vitest-browser-react";

/** Draws a view as every page of a window has it around; `Page` is what the address shows. */
export async function renderInWindow(
  View: FunctionComponent,
  {
    path = "/",
    Page,
    store = createStore(),
  }: { path?: string; Page?: FunctionComponent; store?: ReturnType<typeof createStore> } = {},
) {
  // Without retries a failing query shows its error at once, not after several delays.
  const queryClient = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  const rootRoute = createRootRoute({
    component: () => (
      <>
        <View />
        <Outlet />
      </>
    ),
  });
  // Just these three addresses have a route, and they share one `Page`; a test that needs another
  // path must add it here.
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
      <Provider store={store}>
        <RouterProvider router={router} />
      </Provider>
    </QueryClientProvider>,
  );
  return { screen, store, queryClient, router };
}
