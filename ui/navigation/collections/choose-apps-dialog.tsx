/*
 * Lets the user tick several apps and add them to a collection in one go. The outer component does
 * nothing but give `Content` a key, and `Content` holds the search text and the selection. The
 * list is derived anew on each render from the apps, the collection and the search, whereas the
 * selection is kept apart from it. Confirming passes the selected ids to `assignApps` by way of
 * `run`.
 */
import { useState } from "react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { matchesName } from "../dialogs/matches-name.ts";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { collectionNameByAppId, useAppCollections } from "./use-app-collections.ts";
import { useCollectionDialog } from "./use-collection-dialog.ts";

interface ChooseAppsDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  collection: AppCollection;
  /**
   * May contain apps that cannot be chosen; `Content` filters them out.
   */
  allApps: readonly AppListItem[];
  collections: readonly AppCollection[];
}

/** Chooses more apps for a collection. */
export function ChooseAppsDialog(props: ChooseAppsDialogProps) {
  // A new key makes React mount a new `Content`, which drops the search text and the selection of
  // an earlier opening.
  return <Content key={useOpenings(props.open)} {...props} />;
}

function Content({ open, onOpenChange, collection, allApps, collections }: ChooseAppsDialogProps) {
  const { t } = useTranslator("home");
  const { assignApps } = useAppCollections();
  // `dialogState` goes to the dialog in place of the raw props, and `isBusy` locks the cancel
  // button and changes the text of the other one while adding.
  const { isBusy, run, dialogState } = useCollectionDialog({ open, onOpenChange });
  const [search, setSearch] = useState("");
  // Independent of the search: an app that is ticked and then hidden by another search stays
  // selected, counts in the button's text and is added too.
  const [selected, setSelected] = useState<readonly number[]>([]);
  // Leaves out the default chat project, the apps that are already in this collection and those
  // whose names do not match the search.
  const candidates = allApps
    .filter(({ isDefaultChatProject }) => !isDefaultChatProject)
    .filter(({ id }) => !collection.appIds.includes(id))
    .filter(matchesName(search));
  // Leaves out this collection by its id, so the hint beside an app names a different one that it
  // belongs to.
  const otherCollections = collectionNameByAppId(collections, collection.id);

  // Builds a new array, as React would not notice a change within the old one. From [3, 8],
  // ticking 5 gives [3, 8, 5], and unticking 3 then gives [8, 5].
  const toggle = (appId: number, isSelected: boolean) =>
    setSelected(isSelected ? [...selected, appId] : selected.filter((id) => id !== appId));
  // The success text is built before the work starts, so its count belongs to the same selection
  // as the ids. The spread turns the readonly state into an array of its own for the call.
  const add = () =>
    run(
      () => assignApps({ collectionId: collection.id, appIds: [...selected] }),
      t("navigation.dialogs.addedTo", { count: selected.length, name: collection.name }),
    );
  return (
    <Dialog
      {...dialogState}
      title={t("navigation.collections.addApps", { name: collection.name })}
      description={t("navigation.collections.selectAppsAddApps")}
      footer={
        <>
          <Button disabled={isBusy} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            disabled={selected.length === 0}
            busy={isBusy}
            data-testid="add-apps-dialog-confirm"
            onClick={() => void add()}
          >
            {isBusy
              ? t("navigation.collections.adding")
              : t("navigation.dialogs.add", { count: selected.length })}
          </Button>
        </>
      }
    >
      <SearchField
        size="lg"
        placeholder={t("navigation.collections.searchApps")}
        data-testid="add-apps-dialog-search"
        value={search}
        onValueChange={setSearch}
      />
      <div data-testid="add-apps-dialog-list" className="mt-2 max-h-sm overflow-y-auto">
        {candidates.map(({ id, name }) => (
          <label
            key={id}
            data-testid={`add-apps-dialog-item-${id}`}
            className="flex h-form items-center gap-2 rounded-2 px-2 hover:bg-hover"
          >
            <Checkbox
              aria-label={name}
              checked={selected.includes(id)}
              onCheckedChange={(isSelected) => toggle(id, isSelected)}
            />
            <span className="min-w-0 flex-1 truncate">{name}</span>
            {otherCollections.has(id) && (
              <span className="max-w-xs truncate text-small text-3">
                {t("navigation.collections.in", { collection: otherCollections.get(id) ?? "" })}
              </span>
            )}
          </label>
        ))}
        {candidates.length === 0 && (
          <p className="py-2 text-2">
            {allApps.length === collection.appIds.length
              ? t("navigation.collections.allAppsAlreadyIn")
              : t("navigation.collections.noAppsMatchSearch")}
          </p>
        )}
      </div>
    </Dialog>
  );
}
