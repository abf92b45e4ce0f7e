/*
 * Maps each address of the window to its page, all under one root route that holds the services
 * and the frame. Search values are checked before a page is shown, and `beforeLoad` then redirects
 * or marks a settings section in the store shared with React. Most pages load their code when they
 * are needed, and `preloadCurrentPage` can begin that early. A failure shows the error page, and
 * an unknown address leads home.
 */
import {
  createRootRoute,
  createRoute,
  createRouter,
  lazyRouteComponent,
  Navigate,
  Outlet,
  redirect,
} from "@tanstack/react-router";
import { z } from "zod";
import { HomePage } from "#ui/composer/home/home-page.tsx";
import { RootProviders } from "../root-providers.tsx";
import { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { activeSettingsSectionAtom } from "#ui/base/settings-page/active-section.ts";
import { windowStateStore } from "#ui/base/state/store.ts";
import { RouteErrorBoundary } from "./route-error-boundary.tsx";

/**
 * Only the outlet's content changes between pages, so the providers around it stay mounted.
 */
const rootRoute = createRootRoute({
  component: () => (
    <RootProviders>
      <Outlet />
    </RootProviders>
  ),
});

/**
 * The router parses search values before the check, so "5" arrives as the number 5. Zero and
 * negative numbers pass here, unlike in the planner's own check.
 */
const optionalNumber = z.number().optional();
/**
 * Spread into every route below, which makes them all direct children of the root. A route nested
 * under another would need its own parent.
 */
const inRoot = { getParentRoute: () => rootRoute };

/** The section that the sidebar marks, also for a user who comes from elsewhere to a page that belongs to it. */
const markSection = (section: SettingsSectionId) =>
  windowStateStore.set(activeSettingsSectionAtom, section);

// Pages that need much code of their own are loaded by `lazyRouteComponent`.
const routes = [
  createRoute({
    ...inRoot,
    path: "/",
    validateSearch: z.object({ appId: optionalNumber }),
    // "/?appId=5" becomes "/app-details?appId=5", while a missing id or 0 stays on the home page.
    // With `replace`, Back does not return to an address that would redirect again.
    beforeLoad: ({ search: { appId } }) => {
      if (appId) throw redirect({ to: "/app-details", search: { appId }, replace: true });
    },
    component: HomePage,
  }),
  createRoute({
    ...inRoot,
    path: "/templates",
    component: lazyRouteComponent(
      () => import("#ui/navigation/templates/templates-page.tsx"),
      "TemplatesPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/plugins",
    // The section must be marked before the throw, which ends the function. The settings page is
    // opened without a section in its address, so the store is what carries it.
    beforeLoad: () => {
      markSection(SettingsSectionId.plugins);
      throw redirect({ to: "/settings", replace: true });
    },
  }),
  createRoute({
    ...inRoot,
    path: "/plugins/$serverId",
    params: {
      // Parts of a path are text: "4" becomes the number 4 for the page.
      parse: ({ serverId }) => ({ serverId: Number(serverId) }),
      // The reverse, used when a link or a navigation builds the address from a number.
      stringify: ({ serverId }) => ({ serverId: String(serverId) }),
    },
    // Marks the same section as "/plugins" but stays on the detail page.
    beforeLoad: () => markSection(SettingsSectionId.plugins),
    component: lazyRouteComponent(
      () => import("#ui/settings/plugins/detail/plugin-detail-page.tsx"),
      "McpPluginDetailRoute",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/library",
    component: lazyRouteComponent(
      () => import("#ui/library/overview/library-page.tsx"),
      "LibraryPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/apps",
    component: lazyRouteComponent(
      () => import("#ui/navigation/apps-gallery/apps-gallery-page.tsx"),
      "AppsGalleryPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/library/themes",
    component: lazyRouteComponent(() => import("#ui/library/themes/themes-page.tsx"), "ThemesPage"),
  }),
  createRoute({
    ...inRoot,
    path: "/library/prompts",
    component: lazyRouteComponent(
      () => import("#ui/library/prompts/prompts-page.tsx"),
      "PromptsPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/library/skills",
    component: lazyRouteComponent(() => import("#ui/library/skills/skills-page.tsx"), "SkillsPage"),
  }),
  createRoute({
    ...inRoot,
    path: "/library/media",
    component: lazyRouteComponent(() => import("#ui/library/media/media-page.tsx"), "MediaPage"),
  }),
  createRoute({
    ...inRoot,
    path: "/tasks",
    component: lazyRouteComponent(
      () => import("#ui/automation/automation-page.tsx"),
      "AutomationPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/planner",
    validateSearch: z.object({ appId: z.int().positive().optional() }),
    component: lazyRouteComponent(
      () => import("#ui/automation/planner/planner-page.tsx"),
      "PlannerPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/chat",
    validateSearch: z.object({ id: optionalNumber, appId: optionalNumber }),
    component: lazyRouteComponent(() => import("../chat-page/chat-page.tsx"), "ChatPage"),
  }),
  createRoute({
    ...inRoot,
    path: "/app-details",
    validateSearch: z.object({
      appId: optionalNumber,
      provider: z.enum(["neon", "supabase"]).optional(),
    }),
    component: lazyRouteComponent(() => import("../app-details-page.tsx"), "AppDetailsPage"),
  }),
  createRoute({
    ...inRoot,
    path: "/settings",
    component: lazyRouteComponent(
      () => import("#ui/settings/page/settings-page.tsx"),
      "SettingsPage",
    ),
  }),
  createRoute({
    ...inRoot,
    path: "/providers/$provider",
    // Runs before the page loads, so the sidebar can mark the section even when a link from
    // elsewhere led here.
    beforeLoad: () => markSection(SettingsSectionId.providers),
    component: lazyRouteComponent(
      () => import("#ui/settings/provider-page/provider-settings-page.tsx"),
      "ProviderSettingsRoute",
    ),
  }),
] as const;

/** Shows one page for each address of the window; lives as long as the window's page. */
export const appRouter = createRouter({
  routeTree: rootRoute.addChildren(routes),
  defaultNotFoundComponent: NotFoundRedirect,
  defaultErrorComponent: RouteErrorBoundary,
});

/** Starts to load the code of the page at the address. The router would wait for the session. */
export function preloadCurrentPage(): void {
  // Compares whole paths, without the search part. "/chat" is found, but "/plugins/4" does not
  // equal the pattern "/plugins/$serverId", so the code of such a page is left for the router to
  // load.
  const route = routes.find(({ fullPath }) => fullPath === location.pathname);
  // Not awaited, so the window can start rendering meanwhile.
  if (route) void appRouter.loadRouteChunk(route);
}

// In development: no window can exchange its router while it shows one of the pages.
import.meta.hot?.accept(() => location.reload());

/**
 * Tells the library's types about this router, so that `redirect`, `Navigate` and links are
 * checked against the addresses and search values above.
 */
declare module "@tanstack/react-router" {
  interface Register {
    router: typeof appRouter;
  }
}

/**
 * Being a function declaration, it can be used in `appRouter` above. The unknown address is
 * replaced, so Back does not lead to it again.
 */
function NotFoundRedirect() {
  return <Navigate to="/" replace />;
}
