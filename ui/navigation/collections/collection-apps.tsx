/*
 * Edits which apps belong to a collection, without saving anything. The chosen ids come in as a
 * prop, and the apps are split by them into chips with a remove button and a popover of those that
 * can be added. Both directions report a complete new list through `onAppIdsChange`, and the view
 * changes once the parent passes that list back. Apps that are in another collection carry a hint,
 * since saving would move them.
 */
import { Plus, X } from "lucide-react";
import { useId } from "react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { Popover } from "#ui/kit/popover.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface CollectionAppsProps {
  /**
   * The apps to choose from, including those already chosen: names come from here, so an id
   * without an app in this list gets no chip.
   */
  apps: readonly AppListItem[];
  appIds: readonly number[];
  /**
   * Receives the whole new list and not the difference. With [1, 2], adding 5 reports [1, 2, 5],
   * and removing 1 reports [2].
   */
  onAppIdsChange: (appIds: number[]) => void;
  /** By app: the other collection that it would leave. */
  otherCollections: ReadonlyMap<number, string>;
  /**
   * Locks the remove buttons and the button that opens the popover.
   */
  disabled: boolean;
}

/** The chosen apps of a collection, and a list of those that may join them. */
export function CollectionApps({
  apps,
  appIds,
  onAppIdsChange,
  otherCollections,
  disabled,
}: CollectionAppsProps) {
  const { t } = useTranslator("home");
  // Names the group for screen readers by the visible heading, with an id that stays unique if the
  // component is shown twice.
  const labelId = useId();
  // Follows the order of `apps`, not that in which they were chosen: with apps 1, 2, 3 and the ids
  // [3, 1] the chips read 1, 3. An id that matches no app is not shown, but it stays in `appIds`
  // when others are added or removed.
  const chosen = apps.filter(({ id }) => appIds.includes(id));
  // The default chat project is not offered here, though it would still get a chip if its id were
  // among the chosen. When nothing is left to add, the button is disabled; the message inside the
  // popover covers the case that it is open at that moment.
  const others = apps.filter(
    ({ id, isDefaultChatProject }) => !isDefaultChatProject && !appIds.includes(id),
  );
  return (
    <div role="group" aria-labelledby={labelId} className="flex flex-col gap-1">
      <span id={labelId} className="font-medium">
        {t("navigation.collections.appsInCollection")}
      </span>
      <div
        data-testid="collection-selected-apps"
        className="flex max-h-xs flex-wrap items-center gap-1 overflow-y-auto rounded-2 border bg-sunken p-1"
      >
        {chosen.length === 0 && (
          <span className="px-1 text-3">{t("navigation.collections.noAppsYet")}</span>
        )}
        {chosen.map(({ id, name }) => (
          <span
            key={id}
            className="flex h-slim max-w-full items-center gap-1 rounded-2 border bg-raised pr-0.5 pl-2 text-small"
          >
            <span className="truncate">{name}</span>
            {otherCollections.has(id) && (
              <Tooltip
                text={t("navigation.collections.currentlyInSavingMove", {
                  collection: otherCollections.get(id) ?? "",
                })}
              >
                <span className="text-3">{t("navigation.collections.move")}</span>
              </Tooltip>
            )}
            <IconButton
              size="xs"
              label={t("navigation.collections.remove", { name })}
              disabled={disabled}
              data-testid={`collection-remove-app-${id}`}
              onClick={() => onAppIdsChange(appIds.filter((appId) => appId !== id))}
            >
              <X />
            </IconButton>
          </span>
        ))}
        <Popover
          className="max-h-sm w-md gap-0 p-1"
          trigger={
            <IconButton
              size="sm"
              label={t("navigation.collections.addApps2")}
              disabled={disabled || others.length === 0}
              data-testid="collection-add-apps-picker-trigger"
            >
              <Plus />
            </IconButton>
          }
        >
          {others.length === 0 && (
            <p className="px-2 py-1 text-2">{t("navigation.collections.allAppsAlreadyAdded")}</p>
          )}
          {others.map(({ id, name }) => (
            <NavRow
              key={id}
              data-testid={`collection-picker-app-${id}`}
              trailing={
                otherCollections.has(id) &&
                t("navigation.collections.in", { collection: otherCollections.get(id) ?? "" })
              }
              onClick={() => onAppIdsChange([...appIds, id])}
              className="shrink-0"
            >
              {name}
            </NavRow>
          ))}
        </Popover>
      </div>
    </div>
  );
}
