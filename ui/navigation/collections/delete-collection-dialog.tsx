import { Trash2 } from "lucide-react";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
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
  const { deleteCollection } = useAppCollections();
  const { isBusy, run, dialogState } = useCollectionDialog({ open, onOpenChange });
  const appCount = collection?.appIds.length ?? 0;

  const remove = async ({ id, name }: AppCollection) => {
    if (await run(() => deleteCollection(id), `Collection "${name}" deleted`)) onDeleted?.();
  };
  return (
    <Dialog
      {...dialogState}
      title={collection ? `Delete collection "${collection.name}"?` : "Delete collection?"}
      description={
        appCount > 0
          ? `The ${countOf(appCount, "app")} in this collection won't be deleted — they'll just be uncollected.`
          : "This collection will be removed."
      }
      footer={
        <>
          <Button disabled={isBusy} onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button
            variant="danger"
            disabled={!collection}
            busy={isBusy}
            data-testid="collection-delete-confirm-button"
            onClick={() => collection && void remove(collection)}
          >
            {!isBusy && <Trash2 />}
            {isBusy ? "Deleting..." : "Delete"}
          </Button>
        </>
      }
    />
  );
}
