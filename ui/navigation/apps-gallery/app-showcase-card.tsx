/*
 * Draws one app as a picture card with its name in a tooltip. Outside selection mode a click opens
 * the app through `onClick`; in selection mode the same card takes the role of a check box and a
 * click goes to `onToggleSelect`. The card keeps no selection of its own: `isSelected` comes from
 * the parent.
 */
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { PictureCard } from "#ui/kit/picture-card.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useLoadablePicture } from "#ui/shared/media/use-loadable-picture.ts";

interface AppShowcaseCardProps {
  app: { id: number; name: string };
  thumbnailUrl: string | null | undefined;
  onClick: (appId: number) => void;
  /** Then the card is a check box. */
  isSelectionMode?: boolean;
  /**
   * Has an effect in selection mode alone.
   */
  isSelected?: boolean;
  onToggleSelect?: (appId: number) => void;
}

/** An app as its newest picture, or its initial. */
export function AppShowcaseCard({
  app,
  thumbnailUrl,
  onClick,
  isSelectionMode = false,
  isSelected = false,
  onToggleSelect,
}: AppShowcaseCardProps) {
  // Without a `src` no image is rendered and the card gets no picture. `onError` lets the hook
  // learn that the image failed to load.
  const { src, onError } = useLoadablePicture(thumbnailUrl);
  // Built from the name, not the id, so renaming an app changes it.
  const testId = `app-showcase-card-${app.name}`;
  return (
    <div className="relative">
      <Tooltip text={app.name}>
        <PictureCard
          title={app.name}
          picture={
            src && (
              <img
                src={src}
                alt=""
                loading="lazy"
                onError={onError}
                className="size-full object-cover object-top"
              />
            )
          }
          data-testid={testId}
          {...(isSelectionMode
            ? {
                role: "checkbox",
                "aria-checked": isSelected,
                "data-selected": isSelected,
                selected: isSelected,
                // Without a handler the click does nothing.
                onClick: () => onToggleSelect?.(app.id),
              }
            : { onClick: () => onClick(app.id) })}
        />
      </Tooltip>
      {isSelectionMode && (
        <Checkbox
          // The card is the check box; this one shows its state.
          aria-hidden
          tabIndex={-1}
          checked={isSelected}
          data-testid={`${testId}-checkbox`}
          className="pointer-events-none absolute top-2 left-2"
        />
      )}
    </div>
  );
}
