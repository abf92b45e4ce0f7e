/*
 * Shows a row of app cards on the home screen, with links to the full gallery. The app list is
 * filtered, sorted and cut to a maximum, and thumbnails are requested for just the apps that
 * remain. A card opens the details of its app, while the header button and the tile at the end of
 * the row both lead to the gallery. With no apps the whole section is left out.
 */
import { useNavigate } from "@tanstack/react-router";
import { ChevronRight } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { AppShowcaseCard } from "#ui/navigation/apps-gallery/app-showcase-card.tsx";
import { sortAppsFavoritesFirst } from "#ui/navigation/apps-gallery/sort-apps.ts";
import { useAppThumbnails } from "#ui/base/data/use-app-thumbnails.ts";
import { useOpenAppDetails } from "#ui/shared/use-open-app-details.ts";
import { Age } from "#ui/shared/age.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * With 12 apps the row has 10 cards and the "see more" tile; with exactly 10 the tile is absent.
 */
const maxShownApps = 10;

/** The apps that were worked on last, and the way to the gallery of all. */
export function RecentAppsSection() {
  const { t } = useTranslator("chat");
  // The default chat project is where questions without an app of their own go, so it is not
  // presented as one of the user's apps. It is removed before the count, and a workspace that
  // holds nothing else shows no section.
  const apps = sortAppsFavoritesFirst(useApps().apps.filter((app) => !app.isDefaultChatProject));
  // The cut comes after the sort, so the sort order decides which apps make it into the row.
  const shown = apps.slice(0, maxShownApps);
  const thumbnails = useAppThumbnails(shown.map(({ id }) => id));
  const openAppDetails = useOpenAppDetails();
  const navigate = useNavigate();
  // The promise of the navigation is dropped on purpose, which lets both buttons use this as a
  // plain click handler.
  const openGallery = () => void navigate({ to: "/apps" });
  // This return has to stay below the hooks, which React needs to run in the same order on every
  // render.
  if (apps.length === 0) return null;
  return (
    <section data-testid="featured-app-showcase" className="mt-12 pt-4">
      <header className="mb-2 flex items-end justify-between">
        <div>
          <p className="text-small text-3">{t("composer.home.localWorkspace")}</p>
          <h2 className="text-title">{t("composer.home.yourApps")}</h2>
        </div>
        <Button variant="ghost" className="-mr-2.5" onClick={openGallery}>
          {t("composer.home.seeAll")} <ChevronRight />
        </Button>
      </header>
      <div
        role="region"
        aria-label={t("composer.home.appShowcase")}
        tabIndex={0}
        // The padding at the end lets the last card scroll out of the fade.
        className="-mx-1 flex gap-4 overflow-x-auto mask-r-from-[calc(100%-72px)] p-1 pr-[72px] pb-3 -outline-offset-2 *:w-[14rem] *:shrink-0"
      >
        {shown.map((app) => (
          <div key={app.id}>
            <AppShowcaseCard
              app={app}
              thumbnailUrl={thumbnails.get(app.id)}
              onClick={openAppDetails}
            />
            <p className="mt-1.5 flex font-mono text-micro whitespace-pre text-3">
              <span className="truncate">{app.path}</span>
              {app.path && " · "}
              <Age of={app.updatedAt ?? app.createdAt} />
            </p>
          </div>
        ))}
        {apps.length > shown.length && (
          <button
            type="button"
            className="flex aspect-picture items-center justify-center gap-1.5 self-start rounded-2 border border-dashed border-line-2 font-medium text-2 icon-14 hover:bg-hover hover:text-1"
            onClick={openGallery}
          >
            {t("composer.home.seeMore")} <ChevronRight />
          </button>
        )}
      </div>
    </section>
  );
}
