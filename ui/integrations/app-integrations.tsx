/*
 * Stacks the panels of an app's outside services. Drive sync appears for every entry, the others
 * just for those of type "app". A hash of "upgrades" in the address brings the last panel into
 * view.
 */
import { useLocation } from "@tanstack/react-router";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Card } from "#ui/kit/card.tsx";
import { folderNameOf } from "#ui/shared/folder-name.ts";
import { DatabaseSections } from "./database/database-sections.tsx";
import { GoogleDriveSyncPanel } from "./drive/drive-sync-panel.tsx";
import { GitHubRepoPanel } from "./github/repo-panel.tsx";
import { AppUpgradesPanel } from "./upgrades/app-upgrades-panel.tsx";
import { CapacitorPanel } from "./upgrades/capacitor-panel.tsx";

/**
 * Kept outside the component so that it stays the same function. React calls a ref again when it
 * gets a new one, and an inline function would scroll back on each render. It gets null on
 * detaching.
 */
const scrollTo = (section: HTMLElement | null) => section?.scrollIntoView();

/** The outside services of one app, as its details page shows them. */
export function AppIntegrations({ app }: { app: AppListItem }) {
  const hasCode = app.type === "app";
  // Selects a boolean, so other changes of the address need not render this anew.
  const isForUpgrades = useLocation({ select: ({ hash }) => hash === "upgrades" });
  return (
    <div className="mt-4 flex flex-col gap-4">
      {hasCode && (
        <Card role="region" aria-label="GitHub" className="p-4">
          <h2 className="mb-3 text-title">GitHub</h2>
          <GitHubRepoPanel app={app} folderName={folderNameOf(app.path)} />
        </Card>
      )}
      <GoogleDriveSyncPanel appId={app.id} />
      {hasCode && (
        <>
          <DatabaseSections appId={app.id} />
          <CapacitorPanel appId={app.id} />
          <div ref={isForUpgrades ? scrollTo : undefined}>
            <AppUpgradesPanel appId={app.id} />
          </div>
        </>
      )}
    </div>
  );
}
