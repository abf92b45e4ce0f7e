/*
 * Confirms the deletion of a set of apps, then carries it out with a single IPC call. The outer
 * component only supplies a key, while the inner one holds the checkbox, the busy state and the
 * request. The answer carries a success flag per result: failures go into one error toast and back
 * to the caller as a set of ids, and the app list is fetched again at the end. If the request
 * itself throws, the error is shown and the dialog closes, but the caller is told nothing through
 * onDeleted.
 */
import { useAtom } from "jotai";
import { useState } from "react";
import type { AppDeletionResult } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface DeleteAppsDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  selection: ReadonlySet<number>;
  /** Gets the ids of those that are still there. */
  onDeleted: (failed: ReadonlySet<number>) => void;
}

/**
 * React mounts the content anew when the key changes, which is what lets the checkbox start again
 * from the selection of that moment.
 */
export function DeleteAppsDialog(props: DeleteAppsDialogProps) {
  return <Content key={useOpenings(props.open)} {...props} />;
}

function Content({ open, onOpenChange, selection, onDeleted }: DeleteAppsDialogProps) {
  const { t, format } = useTranslator("home");
  const { apps, refreshApps } = useApps();
  const [selectedAppId, selectApp] = useAtom(selectedAppIdAtom);
  const selected = apps.filter(({ id }) => selection.has(id));
  // Read on mount only. One app that is used in place is enough to start with the files kept, and
  // the choice then holds for the whole selection.
  const [keepProjectFiles, setKeepProjectFiles] = useState(
    selected.some((app) => app.isUsedInPlace),
  );
  const [isDeleting, setDeleting] = useState(false);
  // Counts ids, not loaded apps: an id that is missing from apps is still counted and sent, though
  // the list below cannot name it.
  const count = selection.size;

  const tellFailed = (failed: readonly AppDeletionResult[]) => {
    const names = failed.map(
      ({ appId }) => apps.find((app) => app.id === appId)?.name ?? `#${appId}`,
    );
    const message = t("navigation.appsGallery.deletionFailed", {
      count: failed.length,
      names: format.list(names),
    });
    // The set tells a shared reason once: three failures with the same error add one line. A
    // missing error joins as an empty line, which trim removes at the end.
    const reasons = new Set(failed.map(({ error }) => error));
    showError([message, ...reasons].join("\n").trim());
  };

  const deleteSelectedApps = async () => {
    setDeleting(true);
    try {
      const { results } = await ipcClient.app.deleteApps({
        appIds: [...selection],
        keepProjectFiles,
      });
      const failed = results.filter(({ success }) => !success);
      const isGone = ({ appId, success }: (typeof results)[number]) =>
        success && appId === selectedAppId;
      // The selected app is let go only when its own deletion succeeded. If it is among the failed
      // ones it stays selected.
      if (results.some(isGone)) selectApp(null);
      if (failed.length > 0) tellFailed(failed);
      onOpenChange(false);
      // The handler can unmount this dialog, as the selection bar does by passing null when
      // nothing failed. The function still runs on to the refresh.
      onDeleted(new Set(failed.map(({ appId }) => appId)));
      // A refresh that throws also lands in the catch below, by which time onDeleted has already
      // been called.
      await refreshApps();
    } catch (error) {
      showError(error);
      onOpenChange(false);
    } finally {
      setDeleting(false);
    }
  };

  // The dialog's own requests to close are dropped while a deletion runs. The calls in
  // deleteSelectedApps go straight to the prop, so they still close it.
  return (
    <Dialog
      alert
      open={open}
      onOpenChange={(next) => !isDeleting && onOpenChange(next)}
      title={t("navigation.appsGallery.delete", { count })}
      description={
        keepProjectFiles
          ? t("navigation.appsGallery.removeSelectedAppsTheir")
          : t("navigation.appsGallery.actionIrreversibleAllApp")
      }
      footer={
        <>
          <Button disabled={isDeleting} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="danger"
            disabled={selection.size === 0}
            busy={isDeleting}
            data-testid="apps-gallery-bulk-delete-confirm-button"
            onClick={() => void deleteSelectedApps()}
          >
            {isDeleting ? t("common:deleting") : t("navigation.appsGallery.delete2", { count })}
          </Button>
        </>
      }
    >
      {selected.length > 0 && (
        <Card
          variant="sunken"
          data-testid="apps-gallery-bulk-delete-list"
          className="mb-4 max-h-xs overflow-y-auto px-3 py-1"
        >
          {selected.map(({ id, name }) => (
            <div key={id} className="truncate py-0_5">
              {name}
            </div>
          ))}
        </Card>
      )}
      {!keepProjectFiles && selected.some(({ type }) => type === "chat") && (
        <p className="mb-4 text-2">{t("navigation.appsGallery.foldersChoseChatProjects")}</p>
      )}
      <Checkbox
        label={t("navigation.appsGallery.keepProjectFilesOn")}
        description={t("navigation.appsGallery.preservesAllSourceCode")}
        checked={keepProjectFiles}
        disabled={isDeleting}
        onCheckedChange={setKeepProjectFiles}
      />
    </Dialog>
  );
}
