/*
 * Puts a set of apps into a collection, in one dialog with two views: a searchable list of
 * collections, and a form that names a new one. Whether newName is null decides which view is
 * drawn. Both views end in assign, which runs the change, and on success the dialog closes and
 * onAssigned is called. All state sits in the inner component, which starts afresh when its key
 * changes.
 */
import { Folder, FolderPlus } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useAppCollections } from "../collections/use-app-collections.ts";
import { useCollectionDialog } from "../collections/use-collection-dialog.ts";
import { matchesName } from "./matches-name.ts";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ChooseCollectionDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Only the ids are needed, so callers may pass any objects that carry one.
   */
  apps: readonly { id: number }[];
  collections: readonly AppCollection[];
  /**
   * Called after the apps have been added, not when the user cancels or the host refuses.
   */
  onAssigned?: () => void;
}

/** Chooses the collection for some apps; it may be a new one. */
export function ChooseCollectionDialog(props: ChooseCollectionDialogProps) {
  // A new key remounts the content, which clears the selection, the search and any half-typed name
  // of an earlier opening.
  return <Content key={useOpenings(props.open)} {...props} />;
}

function Content({
  open,
  onOpenChange,
  apps,
  collections,
  onAssigned,
}: ChooseCollectionDialogProps) {
  const { t } = useTranslator("home");
  const formId = useId();
  // Holds the collection itself and not its place in the list, so a choice survives a search that
  // hides its row and can still be confirmed.
  const [selected, setSelected] = useState<AppCollection | null>(null);
  const [search, setSearch] = useState("");
  /** The name of the new collection; null while one is chosen from the list. */
  const [newName, setNewName] = useState<string | null>(null);
  const { isBusy, run, dialogState } = useCollectionDialog({ open, onOpenChange });
  const { assignApps, createCollection } = useAppCollections();
  const appIds = apps.map(({ id }) => id);
  const count = apps.length;

  // Shared by both views, which differ only in the change they pass. A failure makes run return
  // false, so onAssigned is skipped and the view stays as it was for another try.
  const assign = async (name: string, change: () => Promise<unknown>) => {
    if (await run(change, t("navigation.dialogs.addedTo", { count, name }))) onAssigned?.();
  };
  // Spread into both views, so the title, the description and the rule against closing while busy
  // stay the same when the view switches.
  const dialog = {
    ...dialogState,
    title: t("navigation.dialogs.addCollection", { count }),
    description: t("navigation.dialogs.appsAlreadyInAnother"),
  };

  // An empty string is a name not typed yet and still shows this form, so the test must be against
  // null; a plain truthiness check would leave the form as soon as the field is cleared.
  if (newName !== null) {
    const name = newName.trim();
    const create = (event: FormEvent) => {
      // Without this the browser would submit the form itself and load the page anew.
      event.preventDefault();
      // Creating and filling the collection is one request, so no empty collection is left behind
      // by a second step that fails. A blank name is held off by the disabled submit button.
      if (!isBusy) void assign(name, () => createCollection({ name, appIds }));
    };
    // The submit button is in the footer, outside the form, and is tied to it by formId. Back sets
    // the name to null, which returns to the list with its search and selection as they were.
    return (
      <Dialog
        {...dialog}
        footer={
          <>
            <Button disabled={isBusy} onClick={() => setNewName(null)}>
              {t("common:back")}
            </Button>
            <Button
              type="submit"
              form={formId}
              variant="ink"
              disabled={!name}
              busy={isBusy}
              data-testid="assign-apps-create-confirm"
            >
              {isBusy ? t("common:creating") : t("navigation.dialogs.createAdd")}
            </Button>
          </>
        }
      >
        <form id={formId} onSubmit={create}>
          <Field label={t("navigation.dialogs.newCollectionName")} disabled={isBusy}>
            <TextField
              autoFocus
              size="lg"
              placeholder={t("navigation.dialogs.eGWork")}
              data-testid="assign-apps-new-collection-name"
              value={newName}
              onValueChange={(next) => setNewName(next)}
            />
          </Field>
        </form>
      </Dialog>
    );
  }

  // The search is trimmed before it is compared, so " Work " finds "Work".
  const shown = collections.filter(matchesName(search));
  // An empty list has two messages: one for having no collections at all, one for a search that
  // matches none. The rows act as a choice and not as links, so the chosen one is marked with
  // aria-pressed and aria-current is left undefined.
  return (
    <Dialog
      {...dialog}
      footer={
        <>
          <Button disabled={isBusy} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            disabled={!selected}
            busy={isBusy}
            data-testid="assign-apps-confirm"
            onClick={() =>
              selected &&
              void assign(selected.name, () => assignApps({ collectionId: selected.id, appIds }))
            }
          >
            {isBusy ? t("navigation.dialogs.adding") : t("navigation.dialogs.add", { count })}
          </Button>
        </>
      }
    >
      <SearchField
        size="lg"
        placeholder={t("navigation.dialogs.searchCollections")}
        data-testid="assign-apps-search"
        value={search}
        onValueChange={setSearch}
      />
      <div data-testid="assign-apps-collection-list" className="my-2 max-h-sm overflow-y-auto">
        {shown.map((collection) => (
          <NavRow
            key={collection.id}
            icon={<Folder />}
            active={collection.id === selected?.id}
            aria-current={undefined}
            aria-pressed={collection.id === selected?.id}
            trailing={t("navigation.appsGallery.appCount", { count: collection.appIds.length })}
            data-testid={`assign-apps-collection-${collection.id}`}
            onClick={() => setSelected(collection)}
          >
            {collection.name}
          </NavRow>
        ))}
        {shown.length === 0 && (
          <p className="py-2 text-2">
            {collections.length === 0
              ? t("navigation.dialogs.noCollectionsYetCreate")
              : t("navigation.dialogs.noCollectionsMatchSearch")}
          </p>
        )}
      </div>
      <Button
        variant="ghost"
        size="sm"
        data-testid="assign-apps-create-new-toggle"
        onClick={() => setNewName("")}
        className="-ml-2"
      >
        <FolderPlus />
        {t("navigation.dialogs.createNewCollection")}
      </Button>
    </Dialog>
  );
}
