/*
 * Lists when the app was created and updated, where it lies and which collection it is in. Dates
 * and path come straight from the app, while the collection is looked up by its id among the
 * loaded ones. From here the user can show the folder in the file manager, choose another
 * collection in a dialog or leave the present one. Failures of these actions end in a toast and
 * don't disturb the page.
 */
import { Folder, FolderOpen, Pencil, Plus, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAppCollections } from "../collections/use-app-collections.ts";
import { ChooseCollectionDialog } from "../dialogs/choose-collection-dialog.tsx";

/** More is not known of an update. */
const toMinute = { dateStyle: "short", timeStyle: "short" } as const;

/** When and where the app is, and the collection that it belongs to. */
export function AppFacts({ app }: { app: AppListItem }) {
  const { t, format } = useTranslator("home");
  const { collections, assignApps } = useAppCollections();
  const [isChoosing, setChoosing] = useState(false);
  // Undefined for an app without a collection and also for an id that the list doesn't have. Both
  // show the "none yet" text with a plus instead of a pencil, and no button for leaving.
  const collection = collections.find(({ id }) => id === app.collectionId);
  // Leaving is an assignment to null for this one app. Both outcomes are handled here, so the
  // click handler may drop the promise. The second handler sits in the same call of then, so it
  // covers a failed assignment and not an error in showing the success.
  const leaveCollection = () =>
    assignApps({ collectionId: null, appIds: [app.id] }).then(
      () => showSuccess(t("navigation.appDetails.removedFromCollection")),
      // A failure has shown up as a toast of its own.
      () => {},
    );
  // A constant of its own keeps its narrowed type inside the click handler below, where a check of
  // app.resolvedPath would no longer count for the compiler.
  const { resolvedPath } = app;
  // The lines between the cells are the background of the grid, which shows through gaps of one
  // pixel. A cell therefore needs a background of its own, as Fact has.
  return (
    <dl className="mb-4 grid grid-cols-2 gap-px overflow-hidden rounded-2 border bg-line">
      <Fact label={t("navigation.appDetails.created")}>{format.date(app.createdAt, toMinute)}</Fact>
      <Fact label={t("navigation.appDetails.updated")}>{format.date(app.updatedAt, toMinute)}</Fact>
      <Fact label={t("navigation.appDetails.location")}>
        {resolvedPath && (
          <>
            <IconButton
              size="sm"
              label={t("navigation.appDetails.showInFolder")}
              className="-ml-1"
              onClick={() => void ipcClient.system.showItemInFolder(resolvedPath).catch(showError)}
            >
              <FolderOpen />
            </IconButton>
            <code className="min-w-0 flex-1 py-1 text-micro wrap-anywhere">{resolvedPath}</code>
          </>
        )}
      </Fact>
      <Fact label={t("navigation.appDetails.collection")}>
        <span className="flex h-slim items-center text-2 icon-14">
          <Folder />
        </span>
        <span
          data-testid="app-details-collection-name"
          className="min-w-0 flex-1 py-0_5 wrap-anywhere"
        >
          {collection?.name ?? t("navigation.appDetails.noCollectionYet")}
        </span>
        <IconButton
          size="sm"
          label={
            collection
              ? t("navigation.appDetails.changeCollection")
              : t("navigation.appDetails.addCollection")
          }
          data-testid="app-details-edit-collection-button"
          onClick={() => setChoosing(true)}
        >
          {collection ? <Pencil /> : <Plus />}
        </IconButton>
        {collection && (
          <IconButton
            size="sm"
            label={t("navigation.appDetails.removeFromCollection")}
            data-testid="app-details-remove-collection-button"
            onClick={() => void leaveCollection()}
          >
            <X />
          </IconButton>
        )}
        <ChooseCollectionDialog
          open={isChoosing}
          onOpenChange={setChoosing}
          apps={[app]}
          collections={collections}
        />
      </Fact>
    </dl>
  );
}

/**
 * One cell: a label with its value. The value is a row with a minimum height, so the cell keeps
 * its shape when there is nothing to show, as for a location without a resolved path.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="min-w-0 bg-paper px-3 py-2">
      <dt className="text-small text-3">{label}</dt>
      <dd className="flex min-h-slim items-start gap-1">{children}</dd>
    </div>
  );
}
