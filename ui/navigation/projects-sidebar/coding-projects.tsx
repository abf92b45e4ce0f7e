import { useNavigate } from "@tanstack/react-router";
import { useAtomValue } from "jotai";
import { Download, Plus } from "lucide-react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem as App } from "#bridge/contracts/app.ts";
import { findComposer } from "#ui/base/main-content.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { AppListItem } from "./app-list-item.tsx";
import { CollectionRow } from "./collection-row.tsx";
import { EmptyNote, GroupLabel } from "#ui/shell/sidebar/group-label.tsx";
import { SidebarSection, SidebarSectionAction } from "#ui/shell/sidebar/section.tsx";
import type { SortedProjects } from "./sort-projects.ts";

interface CodingProjectsProps {
  projects: SortedProjects;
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
  const navigate = useNavigate();
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const enableMultiWindow = useSettings().settings?.enableMultiWindow === true;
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
  const isEmpty = favorites.length + unfiled.length + byCollection.size === 0;
  return (
    <SidebarSection
      id="coding-projects"
      label="Coding Projects"
      actions={
        <>
          <SidebarSectionAction
            title="New Coding Project"
            onClick={() => void navigate({ to: "/" }).then(() => findComposer()?.focus())}
          >
            <Plus />
          </SidebarSectionAction>
          <SidebarSectionAction title="Import Coding Project" onClick={onImportClick}>
            <Download />
          </SidebarSectionAction>
        </>
      }
    >
      {isEmpty && <EmptyNote>No coding projects yet</EmptyNote>}
      {favorites.length > 0 && <GroupLabel>Favorites</GroupLabel>}
      {drawApps(favorites)}
      {!isEmpty && collections.length > 0 && (
        <div data-testid="sidebar-collections-section">
          <GroupLabel>Collections</GroupLabel>
          {collections.map((collection) => (
            <CollectionRow key={collection.id} collection={collection}>
              {drawApps(byCollection.get(collection.id))}
            </CollectionRow>
          ))}
        </div>
      )}
      {unfiled.length > 0 && favorites.length + collections.length > 0 && (
        <GroupLabel>Other</GroupLabel>
      )}
      {drawApps(unfiled)}
    </SidebarSection>
  );
}
