/*
 * Lays out the sidebar: one panel at the top, the links to the places below it, and the dialogs
 * for help and import. The path names the panel through `sidebarPanelForPath`, and
 * `showsChatsPanel` decides from the path, the selected app and the default chat project whether
 * the chats are shown. The selection lives in atoms, so a change made elsewhere switches the panel
 * here too. The help dialog also opens through an atom, the import dialog through local state.
 */
import { useLocation, useNavigate } from "@tanstack/react-router";
import { useAtom, useSetAtom } from "jotai";
import { Bot, CalendarDays, CircleQuestionMark, LibraryBig, Settings2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { SidebarTasksSection } from "#ui/automation/tasks/sidebar-tasks-section.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { ChatListPanel } from "#ui/navigation/chat-list/chat-list-panel.tsx";
import { ImportAppDialog } from "#ui/navigation/import/import-app-dialog.tsx";
import { ProjectsSidebar } from "#ui/navigation/projects-sidebar/projects-sidebar.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { HelpDialog } from "#ui/shell/help/help-dialog.tsx";
import { helpServices } from "#ui/base/help-services.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { helpDialogAtom } from "#ui/shell/help/state.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { EconomyModeToggle } from "#ui/shell/sidebar/economy-mode-toggle.tsx";
import { LibrarySidebar } from "#ui/shell/sidebar/library-sidebar.tsx";
import { showsChatsPanel, sidebarPanelForPath } from "#ui/shell/sidebar/panels.ts";
import { SettingsSidebar } from "#ui/shell/sidebar/settings/settings-sidebar.tsx";
import { RouteLink } from "#ui/shell/sidebar/route-link.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The left column of every window: a panel that fits the page, and the places of the product. */
export function AppSidebar() {
  const { t } = useTranslator("home");
  // Selects the pathname alone, so a navigation that changes only the search, as from one chat to
  // the next, doesn't by itself render the sidebar anew.
  const path = useLocation({ select: ({ pathname }) => pathname });
  const navigate = useNavigate();
  const [selectedAppId, setSelectedAppId] = useAtom(selectedAppIdAtom);
  const setSelectedChatId = useSetAtom(selectedChatIdAtom);
  // Held here and not in the projects panel, because the dialog is rendered beside the panels: it
  // stays open even if the panel that opened it goes away.
  const [isImporting, setImporting] = useState(false);
  // Undefined when no app in the list is marked as the default, as in an empty list.
  const defaultChatProjectId = useApps().apps.find((app) => app.isDefaultChatProject)?.id;
  const panel = sidebarPanelForPath(path);
  const showsChats = showsChatsPanel({ panel, path, selectedAppId, defaultChatProjectId });

  const viewAllApps = () => {
    // The path alone doesn't choose the panel, since `showsChatsPanel` is given the selected app
    // as well. So the app is cleared along with its chat, and the empty search drops the
    // parameters of the page that is left.
    setSelectedAppId(null);
    setSelectedChatId(null);
    void navigate({ to: "/", search: {} });
  };
  return (
    <aside className="flex w-sidebar-narrow shrink-0 flex-col overflow-y-auto pt-1 @wide:w-sidebar">
      {/* In a low window the whole sidebar scrolls, so that the panel keeps room for some rows. */}
      <div className="min-h-xs flex-1 basis-0 overflow-hidden">
        {panel === "apps" && !showsChats && (
          <SlidingPanel key="projects" from="left">
            <ProjectsSidebar
              show
              tasksSection={<SidebarTasksSection />}
              onImportClick={() => setImporting(true)}
            />
          </SlidingPanel>
        )}
        {showsChats && (
          <SlidingPanel key="chats" from="right">
            <ChatListPanel showViewAllAppsButton onViewAllApps={viewAllApps} />
          </SlidingPanel>
        )}
        {(panel === "settings" || panel === "library") && (
          <div
            key={panel}
            className="h-full overflow-y-auto pt-1 pb-2 pl-2 [scrollbar-gutter:stable]"
          >
            {panel === "settings" ? <SettingsSidebar /> : <LibrarySidebar />}
          </div>
        )}
      </div>
      <nav aria-label={t("app.places")} className="border-t p-2">
        <NavRow
          icon={<Bot />}
          active={path.startsWith("/tasks")}
          render={<RouteLink to="/tasks" />}
        >
          {t("app.coworkers")}
        </NavRow>
        <NavRow
          icon={<CalendarDays />}
          active={path.startsWith("/planner")}
          render={<RouteLink to="/planner" />}
        >
          {t("app.planner")}
        </NavRow>
        <NavRow
          icon={<Settings2 />}
          active={panel === "settings"}
          render={<RouteLink to="/settings" />}
        >
          {t("app.settings")}
        </NavRow>
        <NavRow
          icon={<LibraryBig />}
          active={panel === "library"}
          render={<RouteLink to="/library" />}
        >
          {t("app.library")}
        </NavRow>
        <HelpRow />
        <EconomyModeToggle />
      </nav>
      <HelpDialog />
      <ImportAppDialog isOpen={isImporting} onClose={() => setImporting(false)} />
    </aside>
  );
}

/** Absent where neither the build nor the user's key leads to any help. */
function HelpRow() {
  const { t } = useTranslator("home");
  const openHelp = useSetAtom(helpDialogAtom);
  const { settings } = useSettings();
  // An empty key counts as none, and so do settings that haven't arrived. In a build with neither
  // documentation nor an address for issues, the row therefore appears only after the settings
  // have brought a key.
  const hasHelpBot = Boolean(settings?.providerSettings.auto?.apiKey?.value);
  if (!hasHelpBot && !helpServices.documentation && !buildSettings.newIssueUrl) return null;
  return (
    <NavRow icon={<CircleQuestionMark />} onClick={() => openHelp({ open: true })}>
      {t("app.help")}
    </NavRow>
  );
}

/** Moves in from the side on which the panel is, each time it is shown. */
function SlidingPanel({ from, children }: { from: "left" | "right"; children: ReactNode }) {
  // The `starting:` class holds only for the moment in which the element enters the page; from
  // there the transition leads to its normal place, without state or an effect. From the left it
  // begins at minus its full width and ends at zero. Rendering a panel again doesn't move it: it
  // has to be mounted anew, which the conditions in `AppSidebar` do at each switch.
  return (
    <div
      className={`h-full transition-transform duration-slide ease-slide ${from === "left" ? "starting:-translate-x-full" : "starting:translate-x-full"}`}
    >
      {children}
    </div>
  );
}
