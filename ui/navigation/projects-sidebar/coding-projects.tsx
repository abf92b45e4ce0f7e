/*
 * Lays out the sidebar section of apps from lists that have been sorted beforehand: favourites,
 * collections with their apps, then the rest. One helper draws the rows for all three groups, so
 * they share the selection, the click handler and the setting for several windows. Headings depend
 * on what else is there, so that a plain list of apps gets none. Opening and importing are left to
 * the parent, while beginning a new app is done here.
 */
import { useNavigate } from "@tanstack/react-router";
import { useAtomValue, useSetAtom } from "jotai";
import { Download, Plus } from "lucide-react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem as App } from "#bridge/contracts/app.ts";
import { typeOn } from "#ui/base/main-content.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { homeActionTypeAtom } from "#ui/base/state/composer.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { AppListItem } from "./app-list-item.tsx";
import { CollectionRow } from "./collection-row.tsx";
import { EmptyNote, GroupLabel } from "#ui/shell/sidebar/group-label.tsx";
import { SidebarSection, SidebarSectionAction } from "#ui/shell/sidebar/section.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { SortedProjects } from "./sort-projects.ts";

interface CodingProjectsProps {
  /**
   * Already split into groups; this component neither sorts nor filters.
   */
  projects: SortedProjects;
  /**
   * Needed besides the sorted groups, as it gives the names, the order and also the collections
   * without apps.
   */
  collections: readonly AppCollection[];
  onOpenApp: (appId: number) => void;
  onImportClick: () => void;
}

/** The apps: favourites, then collections, then all others. */
export function CodingProjects({
  projects: { favorites, byCollection, unfiled },
  collections,
  onOpenApp,
  onImportClick,
}: CodingProjectsProps) {
  const { t } = useTranslator("home");
  const navigate = useNavigate();
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const setHomeAction = useSetAtom(homeActionTypeAtom);
  const beginApp = () => {
    // The last prompt there may have begun a research.
    setHomeAction("chat");
    // typeOn waits for the navigation to finish, because it is meant for the screen arrived at,
    // not the one being left.
    void navigate({ to: "/" }).then(typeOn);
  };
  // Compared with true, so settings that are not there yet count as switched off.
  const enableMultiWindow = useSettings().settings?.enableMultiWindow === true;
  // The default covers a collection with no entry in byCollection, where get returns undefined:
  // its row then shows a count of 0 and the empty note.
  const drawApps = (apps: readonly App[] = []) =>
    apps.map((app) => (
      <AppListItem
        key={app.id}
        app={app}
        handleAppClick={onOpenApp}
        selectedAppId={selectedAppId}
        enableMultiWindow={enableMultiWindow}
      />
    ));
  // Collections themselves do not count. With two collections and no apps the sum is 0 + 0 + 0, so
  // the note appears and the collections stay hidden; a single unfiled app makes it 1 and brings
  // both collections into view.
  const isEmpty = favorites.length + unfiled.length + byCollection.size === 0;
  // The heading for the rest needs something above it to be set apart from: with three unfiled
  // apps, no favourites and no collections it is left out, and one favourite is enough to show it.
  return (
    <SidebarSection
      id="coding-projects"
      label={t("navigation.projectsSidebar.codingProjects")}
      actions={
        <>
          <SidebarSectionAction
            title={t("navigation.projectsSidebar.newCodingProject")}
            onClick={beginApp}
          >
            <Plus />
          </SidebarSectionAction>
          <SidebarSectionAction
            title={t("navigation.projectsSidebar.importCodingProject")}
            onClick={onImportClick}
          >
            <Download />
          </SidebarSectionAction>
        </>
      }
    >
      {isEmpty && <EmptyNote>{t("navigation.projectsSidebar.noCodingProjectsYet")}</EmptyNote>}
      {favorites.length > 0 && <GroupLabel>{t("navigation.projectsSidebar.favorites")}</GroupLabel>}
      {drawApps(favorites)}
      {!isEmpty && collections.length > 0 && (
        <div data-testid="sidebar-collections-section">
          <GroupLabel>{t("navigation.projectsSidebar.collectionsLabel")}</GroupLabel>
          {collections.map((collection) => (
            <CollectionRow key={collection.id} collection={collection}>
              {drawApps(byCollection.get(collection.id))}
            </CollectionRow>
          ))}
        </div>
      )}
      {unfiled.length > 0 && favorites.length + collections.length > 0 && (
        <GroupLabel>{t("navigation.projectsSidebar.other")}</GroupLabel>
      )}
      {drawApps(unfiled)}
    </SidebarSection>
  );
}
