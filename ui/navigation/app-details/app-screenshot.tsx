/*
 * Shows the newest screenshot of an app as one large button that calls the handler it was given.
 * The address of the picture passes through a hook that also hears of loading errors, and without
 * a usable source nothing is rendered.
 */
import { ArrowRight } from "lucide-react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { useAppScreenshots } from "#ui/base/data/use-app-screenshots.ts";
import { useLoadablePicture } from "#ui/shared/media/use-loadable-picture.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface AppScreenshotProps {
  app: AppListItem;
  /**
   * Comes from the page together with onClick, which gives both to its "open in chat" button as
   * well, so the two are blocked at the same time.
   */
  disabled: boolean;
  onClick: () => void;
}

/** The newest picture of the app, which leads to its chat; nothing where there is none. */
export function AppScreenshot({ app, disabled, onClick }: AppScreenshotProps) {
  const { t } = useTranslator("home");
  // Relies on the list starting with the newest. For an empty list this is undefined, which the
  // optional access below passes on.
  const [newest] = useAppScreenshots(app.id);
  const { src, onError } = useLoadablePicture(newest?.url);
  // Drops the whole button and not just the image, so no empty frame is left to click.
  if (!src) return null;
  return (
    <button
      type="button"
      aria-label={t("navigation.appDetails.openInChat2", { name: app.name })}
      data-testid="app-details-screenshot-open-in-chat"
      disabled={disabled}
      onClick={onClick}
      className="group relative mb-4 block aspect-[16/9] w-full overflow-hidden rounded-2 border bg-sunken"
    >
      <img
        src={src}
        alt={t("navigation.appDetails.previewOf", { name: app.name })}
        onError={onError}
        className="size-full object-cover object-top"
      />
      <span className="absolute inset-0 flex items-center justify-center gap-1.5 bg-scrim font-semibold text-on-picture opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100">
        {t("navigation.appDetails.openInChat")}
        <ArrowRight />
      </span>
    </button>
  );
}
