/*
 * Asks for confirmation and then deletes one collection, telling the user how many apps are in it.
 * Confirming passes the deletion through run, which shows the toast and closes the dialog; the
 * owner's onDeleted follows only on success. After a failure the dialog stays open for another
 * try.
 */
import { Trash2 } from "lucide-react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAppCollections } from "./use-app-collections.ts";
import { useCollectionDialog } from "./use-collection-dialog.ts";

interface DeleteCollectionDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  collection: AppCollection | null;
  onDeleted?: () => void;
}

export function DeleteCollectionDialog({
  open,
  onOpenChange,
  collection,
  onDeleted,
}: DeleteCollectionDialogProps) {
  const { t } = useTranslator("home");
  const { deleteCollection } = useAppCollections();
  const { isBusy, run, dialogState } = useCollectionDialog({ open, onOpenChange });
  // Without a collection the count is 0, which selects the description that mentions no apps.
  const appCount = collection?.appIds.length ?? 0;

  // The name is taken from the collection that was confirmed, so the toast can still name it after
  // it has left the list.
  const remove = async ({ id, name }: AppCollection) => {
    // By the time run resolves to true, the dialog has already been asked to close, so onDeleted
    // may navigate away.
    if (
      await run(() => deleteCollection(id), t("navigation.collections.collectionDeleted", { name }))
    )
      onDeleted?.();
  };
  return (
    <Dialog
      {...dialogState}
      title={
        collection
          ? t("navigation.collections.deleteCollection", { name: collection.name })
          : t("navigation.collections.deleteCollection2")
      }
      description={
        appCount > 0
          ? t("navigation.collections.appsStay", { count: appCount })
          : t("navigation.collections.collectionRemoved")
      }
      footer={
        <>
          <Button disabled={isBusy} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="danger"
            disabled={!collection}
            busy={isBusy}
            data-testid="collection-delete-confirm-button"
            onClick={() => collection && void remove(collection)}
          >
            {!isBusy && <Trash2 />}
            {isBusy ? t("common:deleting") : t("common:delete")}
          </Button>
        </>
      }
    />
  );
}
