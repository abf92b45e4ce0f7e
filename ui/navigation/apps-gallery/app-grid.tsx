import type { AppListItem } from "#bridge/contracts/app.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useOpenAppDetails } from "#ui/shared/use-open-app-details.ts";
import { AppShowcaseCard } from "./app-showcase-card.tsx";
import { useAppThumbnails } from "#ui/base/data/use-app-thumbnails.ts";

/** As many cards in a row as the page is wide. */
export const cardGrid = "grid grid-cols-[repeat(auto-fill,minmax(var(--container-tab),1fr))] gap-4";

interface AppGridProps {
  apps: readonly AppListItem[];
  /** Makes the cards check boxes. */
  selection?: ReadonlySet<number> | null;
  onToggleSelect?: (appId: number) => void;
  "data-testid": string;
}

export function AppGrid({ apps, selection = null, onToggleSelect, ...props }: AppGridProps) {
  // Asks for the pictures of all apps, so that a search asks for no more.
  const thumbnails = useAppThumbnails(useApps().apps.map(({ id }) => id));
  const openAppDetails = useOpenAppDetails();
  return (
    <div className={cardGrid} {...props}>
      {apps.map((app) => (
        <AppShowcaseCard
          key={app.id}
          app={app}
          thumbnailUrl={thumbnails.get(app.id)}
          onClick={openAppDetails}
          isSelectionMode={selection !== null}
          isSelected={selection?.has(app.id)}
          onToggleSelect={onToggleSelect}
        />
      ))}
    </div>
  );
}
