/*
 * Checks the sidebar at two levels: functions that pick a panel for a path or rank settings for a
 * search, and rendered sidebars driven by typed text and clicks. The table tests call the
 * functions directly. The later two mount a sidebar in a test window, with the providers it needs
 * around it, and then read the page, the router and the store. The selected app and chat live in
 * atoms, so the last test sets them before it renders and reads them again after going back.
 */
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { HostMachinesProvider } from "./host-machines-provider.tsx";
import { PackageManagerWarningProvider } from "#ui/shared/app-run/package-manager-warnings.ts";
import { TestLibrary } from "#ui/navigation/test-support/test-library.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { SettingsPage } from "#ui/settings/page/settings-page.tsx";
import { AppRunRemoteProvider } from "#ui/shared/app-run/provider.ts";
import { EntityDisposalProvider } from "#ui/base/services/entity-disposal.tsx";
import { ThemeProvider } from "#ui/base/services/theme.tsx";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { AppSidebar } from "./app-sidebar.tsx";
import {
  showsChatsPanel,
  type SidebarPanel,
  sidebarPanelForPath,
} from "#ui/shell/sidebar/panels.ts";
import { settingsSearch } from "#ui/shell/sidebar/settings/search.ts";
import { SettingsSidebar } from "#ui/shell/sidebar/settings/settings-sidebar.tsx";

test.for<[path: string, panel: SidebarPanel | null, showsChats: boolean]>([
  ["/", "apps", false],
  ["/chat", "apps", true],
  ["/app-details", "apps", true],
  ["/tasks", "apps", false],
  ["/settings", "settings", false],
  ["/templates", "library", false],
  ["/library/media", "library", false],
  ["/providers/openai", "settings", false],
])("%s shows the panel %s, and chats: %s", ([path, panel, showsChats]) => {
  // The panel follows from the path alone, while the question about chats also takes the selected
  // app into account.
  expect(sidebarPanelForPath(path)).toBe(panel);
  // App 2 differs from the default chat project, 1, so in this table only the panel and the path
  // decide whether chats show.
  const place = { panel, path, selectedAppId: 2, defaultChatProjectId: 1 };
  expect(showsChatsPanel(place)).toBe(showsChats);
  // With no app selected the answer is false for each row, even for `/chat`, which gives true with
  // app 2.
  expect(showsChatsPanel({ ...place, selectedAppId: null })).toBe(false);
});

test("the chats of no app stand among the projects", () => {
  // Selected app and default chat project are both 1 here. That turns the answer for `/chat` to
  // false, while `/app-details` still gives true.
  const place = { panel: "apps", selectedAppId: 1, defaultChatProjectId: 1 } as const;
  expect(showsChatsPanel({ ...place, path: "/chat" })).toBe(false);
  expect(showsChatsPanel({ ...place, path: "/app-details" })).toBe(true);
});

test.for([
  ["dark", "Theme"],
  ["socket", "Block unsafe npm packages"],
  ["api key", "Model Providers"],
  ["language", "Language"],
  ["phone", "Morvint Cloud Relay Host"],
  ["supabase integration", "Supabase"],
  ["plugin catalog", "Add from catalog"],
  ["image generation model", "Image Model"],
])('a search for "%s" finds "%s" first', ([words, label]) => {
  // `String` takes the place of a translating function, and the label is made a string too, so
  // plain texts are compared. Only the first hit counts. Without a hit the result is the text
  // "undefined", which equals no label.
  expect(String(settingsSearch(String).search(words!)[0]?.item.label)).toBe(label);
});

test("a setting that was searched for shows up in its section", async () => {
  // The sidebar is what gets rendered, and the settings page comes in as `Page`, so a click in the
  // one can be followed into the other.
  const { screen, router } = await renderInWindow(SettingsSidebar, {
    Page: () => (
      <EntityDisposalProvider>
        <HostMachinesProvider>
          <PackageManagerWarningProvider>
            <AppRunRemoteProvider>
              <ThemeProvider>
                <SettingsPage />
              </ThemeProvider>
            </AppRunRemoteProvider>
          </PackageManagerWarningProvider>
        </HostMachinesProvider>
      </EntityDisposalProvider>
    ),
  });
  // The highlight lasts a moment, maybe not as long as the click that brings it.
  const highlighted: string[] = [];
  // The event bubbles, so one listener on the document hears it from whichever setting is
  // highlighted. The name keeps other animations out of the list.
  document.addEventListener("animationstart", ({ animationName, target }) => {
    if (animationName === "settings-highlight") highlighted.push((target as Element).id);
  });
  const search = screen.getByRole("searchbox", { name: "Search settings" });
  await search.fill("nothing of the kind");
  await expect.element(screen.getByText("No settings found")).toBeVisible();
  // A locator is looked up afresh at each use, so it can be made before the search that brings its
  // button, and clicked again in the second round.
  const result = screen.getByRole("button", { name: /^Reset Everything.+/ });
  await search.fill("wipe");
  await result.click();
  await expect.element(screen.getByRole("heading", { name: "Danger Zone" })).toBeVisible();
  expect(router.state.location.pathname).toBe("/settings");
  // Following a result empties the field, which is why the second round has to fill it again.
  await expect.element(search).toHaveValue("");
  await vi.waitFor(() => expect(highlighted).toEqual(["setting-reset"]));

  // At once: the first highlight still runs, and must not take the second one along.
  const ended = new Promise<void>((resolve) =>
    document.addEventListener("animationend", ({ animationName }) => {
      // Resolves when a highlight runs to its end. A cancelled animation sends no `animationend`,
      // so if the first one took the second along, the wait below would time out.
      if (animationName === "settings-highlight") resolve();
    }),
  );
  await search.fill("wipe");
  await result.click();
  await ended;
});

test("the chats of an app lead back to all projects, from where another app can be imported", async () => {
  const library = new TestLibrary();
  const app = library.addApp({ name: "Slipway Sauna" });
  const chat = library.addChat({ appId: app.id, title: "Tide times" });
  const store = createStore();
  // Both atoms are set before the render, so the sidebar starts on the chats of this app instead
  // of the list of projects.
  store.set(selectedAppIdAtom, app.id);
  store.set(selectedChatIdAtom, chat.id);
  const { screen, router } = await renderInWindow(
    () => (
      <EntityDisposalProvider>
        <HostMachinesProvider>
          <AppSidebar />
        </HostMachinesProvider>
      </EntityDisposalProvider>
    ),
    { path: "/chat", store },
  );
  await expect.element(screen.getByText("Tide times")).toBeVisible();

  await screen.getByRole("button", { name: "View all apps" }).click();
  await expect.element(screen.getByText("Slipway Sauna")).toBeVisible();
  expect(router.state.location.href).toBe("/");
  // Going back must clear the chat as well as the app, or a chat would stay selected without its
  // app.
  expect([store.get(selectedAppIdAtom), store.get(selectedChatIdAtom)]).toEqual([null, null]);

  await screen.getByRole("button", { name: "Import Coding Project" }).click();
  await expect.element(screen.getByRole("dialog", { name: "Import app" })).toBeVisible();
});
