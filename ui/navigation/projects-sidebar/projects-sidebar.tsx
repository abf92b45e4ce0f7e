/*
 * Draws the sidebar's list of projects and loose chats and decides what stands in it: a note while
 * loading or after an error, the results of a search, or the three sections. Apps and collections
 * are sorted once into their places, and both the sections and the sidebar search read from that
 * result. The chats of the default chat project are loaded separately, since its id is known only
 * after sorting. The search text lives in the panel and filters what is already loaded, while a
 * separate dialog searches the coding projects by their messages too. Rows and dialog open an app
 * through the same function.
 */
import { Search, X } from "lucide-react";
import { type ReactNode, useMemo, useRef, useState } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Shortcut } from "#ui/kit/shortcut.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { AppSearchDialog } from "../app-search/app-search-dialog.tsx";
import { useAppCollections } from "../collections/use-app-collections.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { useOpenAppDetails } from "#ui/shared/use-open-app-details.ts";
import { ChatProjects } from "./chat-projects.tsx";
import { CodingProjects } from "./coding-projects.tsx";
import { FoundProjects } from "./found-projects.tsx";
import { EmptyNote } from "#ui/shell/sidebar/group-label.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { LooseChats } from "./loose-chats.tsx";
import { searchProjects, sortProjects } from "./sort-projects.ts";

interface ProjectsSidebarProps {
  show: boolean;
  /** Stands above the projects, except while searching. */
  tasksSection?: ReactNode;
  /** Asks for an app to import. */
  onImportClick: () => void;
}

/** All projects and loose chats, in the sidebar. It fills the height of its place and scrolls. */
export function ProjectsSidebar({ show, ...props }: ProjectsSidebarProps) {
  // Hiding removes the panel instead of covering it, so the search text and the open state of the
  // dialog start afresh when it is shown again.
  return show ? <Panel {...props} /> : null;
}

/**
 * One constant array, so that the list keeps its identity between renders while there is no
 * default chat project.
 */
const noChats: readonly ChatListItem[] = [];

function Panel({ tasksSection, onImportClick }: Omit<ProjectsSidebarProps, "show">) {
  const { t } = useTranslator("home");
  const { apps, loading, error } = useApps();
  const { collections } = useAppCollections();
  // Sorting walks through all apps several times, so it is not repeated for every letter typed
  // into the search.
  const projects = useMemo(() => sortProjects(apps, collections), [apps, collections]);
  const { codeApps, chatProjects, defaultChatProject } = projects;
  // A hook must run on every render, so it also gets undefined while there is no default chat
  // project. Its chats are then replaced by `noChats`, and its loading state is ignored below, so
  // that the section can show as empty instead of waiting.
  const defaultChats = useChats(defaultChatProject?.id);
  const chats = defaultChatProject ? defaultChats.chats : noChats;
  const openAppDetails = useOpenAppDetails();
  const [search, setSearch] = useState("");
  const [isSearchDialogOpen, setSearchDialogOpen] = useState(false);

  // Closing does nothing when the click came from the sidebar, but from the dialog it has to
  // happen, as selecting an app there would otherwise leave it open.
  const openApp = (appId: number) => {
    setSearchDialogOpen(false);
    openAppDetails(appId);
  };
  // The order matters: loading and error come before the search, so that an incomplete list is not
  // reported as "No results".
  const drawContent = () => {
    if (loading) return <EmptyNote>{t("navigation.projectsSidebar.loadingApps")}</EmptyNote>;
    if (error) return <EmptyNote>{t("navigation.projectsSidebar.errorLoadingApps")}</EmptyNote>;
    if (search.trim())
      return <FoundProjects found={searchProjects(projects, chats, search)} onOpenApp={openApp} />;
    return (
      <div data-testid="app-list">
        <CodingProjects
          projects={projects}
          collections={collections}
          onOpenApp={openApp}
          onImportClick={onImportClick}
        />
        <ChatProjects projects={chatProjects} />
        <LooseChats
          project={defaultChatProject}
          chats={chats}
          isLoading={defaultChatProject !== undefined && defaultChats.loading}
        />
      </div>
    );
  };
  // The dialog stays mounted while it is closed, because the keyboard shortcut has to open it
  // without the button. It gets only coding projects, with null for the matched chat, since these
  // come from the loaded list and not from a search by the host.
  return (
    <div className="flex h-full flex-col">
      <div className="shrink-0 px-2 pt-1 pb-2">
        <ProjectSearchField
          search={search}
          onSearchChange={setSearch}
          onOpenSearch={() => setSearchDialogOpen(true)}
        />
      </div>
      <div
        data-testid="app-list-container"
        className="min-h-0 flex-1 overflow-y-auto pb-2 pl-2 [scrollbar-gutter:stable]"
      >
        {!search.trim() && tasksSection}
        {drawContent()}
      </div>
      <AppSearchDialog
        open={isSearchDialogOpen}
        onOpenChange={setSearchDialogOpen}
        onSelectApp={openApp}
        allApps={codeApps.map(({ id, name, createdAt }) => ({
          id,
          name,
          createdAt,
          matchedChatTitle: null,
          matchedChatMessage: null,
        }))}
      />
    </div>
  );
}

interface ProjectSearchFieldProps {
  search: string;
  onSearchChange: (search: string) => void;
  onOpenSearch: () => void;
}

/** Searches the sidebar; the button in it leads to the search of all that was said too. */
function ProjectSearchField({ search, onSearchChange, onOpenSearch }: ProjectSearchFieldProps) {
  const { t } = useTranslator("home");
  const input = useRef<HTMLInputElement>(null);
  // The clear button disappears with the text, so the focus is put back into the field; otherwise
  // it would be lost and the user could not go on typing.
  const clear = () => {
    onSearchChange("");
    input.current?.focus();
  };
  return (
    <TextField
      ref={input}
      edge="quiet"
      icon={<Search />}
      placeholder={t("common:search")}
      aria-label={t("navigation.projectsSidebar.searchProjectsChats")}
      value={search}
      onValueChange={(text) => onSearchChange(text)}
      className="pr-1"
      trailing={
        <>
          {search && (
            <IconButton
              size="xs"
              label={t("navigation.projectsSidebar.clearSearch")}
              onClick={clear}
            >
              <X />
            </IconButton>
          )}
          <Tooltip text={t("navigation.projectsSidebar.openSearchKCtrl")}>
            <button
              type="button"
              aria-label={t("navigation.projectsSidebar.openSearchK")}
              data-testid="search-apps-button"
              onClick={onOpenSearch}
              className="flex rounded-1 hover:tint-hover"
            >
              <Shortcut keys="⌘K" />
            </button>
          </Tooltip>
        </>
      }
    />
  );
}
