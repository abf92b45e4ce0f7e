/*
 * Lists the uncommitted files that stand in the way of an earlier version, and lets the user
 * cancel, discard them or commit them first. Either success calls `onCleared`; a failure calls
 * nothing, so the dialog stays open for another try. While one of the two runs, the other is
 * disabled.
 */
import { useMutation } from "@tanstack/react-query";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { defaultCommitMessage } from "#ui/shared/versions/commit/default-message.ts";
import { discardChanges } from "#ui/shared/versions/commit/discard-changes.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface UnsavedWorkDialogProps {
  appId: number;
  isOpen: boolean;
  /**
   * Shown by path and also the source of the commit message. The paths serve as list keys, so each
   * may occur only once.
   */
  files: readonly UncommittedFile[];
  onClose: () => void;
  /** The work is in a version or gone, and no longer in the way. */
  onCleared: () => void;
}

/** An old version takes the place of the app's files, so it asks what becomes of newer work. */
export function UnsavedWorkDialog({
  appId,
  isOpen,
  files,
  onClose,
  onCleared,
}: UnsavedWorkDialogProps) {
  const { t } = useTranslator("home");
  // Set on the mutations and not on the single `mutate` calls, so `onSuccess` runs even if the
  // dialog has unmounted before the answer comes.
  const options = { onSuccess: onCleared, meta: { showErrorToast: true } };
  const save = useMutation({
    mutationFn: () =>
      ipcClient.git.commitChanges({
        appId,
        message: defaultCommitMessage(files),
        isSafeguard: true,
      }),
    ...options,
  });
  const discard = useMutation({
    mutationFn: () => discardChanges(appId, files),
    ...options,
  });
  const count = files.length;
  // Also blocks closing: `onClose` makes the pane forget the waiting version, and `onCleared`
  // would then find none to show, though the files had already been committed or discarded.
  const isBusy = save.isPending || discard.isPending;
  return (
    <Dialog
      size="lg"
      open={isOpen}
      onOpenChange={(open) => !open && !isBusy && onClose()}
      title={t("preview.history.inNoVersionYet", { count })}
      description={t("preview.history.showEarlierVersionApps")}
      footer={
        <>
          <Button disabled={isBusy} onClick={onClose}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="danger-line"
            busy={discard.isPending}
            disabled={save.isPending}
            onClick={onFirstClick(discard.mutate)}
          >
            {t("preview.history.discardChange", { count })}
          </Button>
          <Button
            variant="ink"
            busy={save.isPending}
            disabled={discard.isPending}
            onClick={onFirstClick(save.mutate)}
          >
            {t("preview.history.saveAndGoBack", { count })}
          </Button>
        </>
      }
    >
      <ul className="max-h-xs overflow-y-auto font-mono text-code text-2">
        {files.map(({ path }) => (
          <li key={path} className="wrap-anywhere">
            {path}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
