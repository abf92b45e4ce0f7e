/*
 * Shows one form that creates a collection when collection is null and edits the given one
 * otherwise. The exported component does nothing but key the inner one by openings, so a new key
 * remounts it and drops an earlier draft. The draft name and apps live in the inner component
 * until submit hands them to run, which closes the dialog on success and leaves it open with the
 * draft intact on failure.
 */
import { type FormEvent, useId, useState } from "react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CollectionApps } from "./collection-apps.tsx";
import { collectionNameByAppId, useAppCollections } from "./use-app-collections.ts";
import { useCollectionDialog } from "./use-collection-dialog.ts";

interface CollectionFormDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Null makes a new one. */
  collection: AppCollection | null;
  allApps: readonly AppListItem[];
  collections: readonly AppCollection[];
}

/** Names a collection and chooses its apps. */
export function CollectionFormDialog(props: CollectionFormDialogProps) {
  return <Content key={useOpenings(props.open)} {...props} />;
}

function Content({
  open,
  onOpenChange,
  collection,
  allApps,
  collections,
}: CollectionFormDialogProps) {
  const { t } = useTranslator("home");
  const formId = useId();
  const { createCollection, updateCollection } = useAppCollections();
  const { isBusy, run, dialogState } = useCollectionDialog({ open, onOpenChange });
  // Read once, when the component mounts. A collection that changes later under the same key does
  // not replace what is being typed.
  const [name, setName] = useState(collection?.name ?? "");
  /** Absent until they are changed, so that saving a name keeps what another window has moved. */
  const [appIds, setAppIds] = useState<number[]>();
  // The blank check, the request and the toast all use this form of the name, so "  " counts as no
  // name.
  const trimmedName = name.trim();

  const submit = (event: FormEvent) => {
    event.preventDefault();
    // A submit during a running change would send it twice, so the busy state is checked here and
    // not only shown on the button.
    if (isBusy || !trimmedName) return;
    // While the apps are untouched, appIds is undefined: renaming "Work" sends just the new name,
    // not the list this window happened to load.
    const fields = { name: trimmedName, appIds };
    // Neither call is awaited. A refused change makes run resolve to false rather than reject, so
    // nothing is left unhandled.
    if (collection)
      void run(
        () => updateCollection({ id: collection.id, ...fields }),
        t("navigation.collections.collectionUpdated", { trimmedName }),
      );
    else
      void run(
        () => createCollection(fields),
        t("navigation.collections.collectionCreated", { trimmedName }),
      );
  };
  const submitLabel = collection ? t("common:save") : t("common:create");
  // The submit button sits in the footer, outside the form element, and reaches it through formId.
  // For a new collection no id is skipped, so an app in any collection is passed on as belonging
  // to another one.
  return (
    <Dialog
      {...dialogState}
      title={
        collection
          ? t("navigation.collections.editCollection")
          : t("navigation.collections.addCollection")
      }
      description={
        collection
          ? t("navigation.collections.renameCollectionOrChange")
          : t("navigation.collections.groupRelatedAppsTogether")
      }
      footer={
        <>
          <Button disabled={isBusy} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="ink"
            disabled={!trimmedName}
            busy={isBusy}
            data-testid="collection-submit-button"
          >
            {isBusy ? t("common:saving") : submitLabel}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-4">
        <Field label={t("navigation.collections.name")}>
          <TextField
            autoFocus
            selectText
            size="lg"
            placeholder={t("navigation.collections.eGWork")}
            data-testid="collection-name-input"
            value={name}
            onValueChange={(next) => setName(next)}
          />
        </Field>
        <CollectionApps
          apps={allApps}
          appIds={appIds ?? collection?.appIds ?? []}
          onAppIdsChange={setAppIds}
          otherCollections={collectionNameByAppId(collections, collection?.id)}
          disabled={isBusy}
        />
      </form>
    </Dialog>
  );
}
