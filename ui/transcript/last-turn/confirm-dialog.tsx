import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import type { LastTurnAction, PendingTurnConfirmation } from "./use-last-turn.ts";

interface UndoRetryConfirmDialogProps {
  confirmation: PendingTurnConfirmation;
  actionsDisabled: boolean;
  onCancel: () => void;
  onConfirm: () => void;
  onRetryFromCurrentCode: () => void;
}

const texts: Record<LastTurnAction, { title: string; description: string; confirm: string }> = {
  undo: {
    title: "Undo will revert additional changes",
    description:
      "These files were changed again after this message. Undoing will also revert those changes:",
    confirm: "Undo anyway",
  },
  redo: {
    title: "Redo will revert additional changes",
    description:
      "These files were changed after the undo. Redoing will replace them as they were before it:",
    confirm: "Redo anyway",
  },
  retry: {
    title: "How would you like to retry?",
    description:
      "These files were changed again after this response. Retry from the current code to keep those changes, or restore and retry to revert them:",
    confirm: "Restore and retry",
  },
};

/** Lists the files in which an undo, a redo or a retry would revert more than the last answer. */
export function UndoRetryConfirmDialog({
  confirmation: { action, files },
  actionsDisabled,
  onCancel,
  onConfirm,
  onRetryFromCurrentCode,
}: UndoRetryConfirmDialogProps) {
  const { title, description, confirm } = texts[action];
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onCancel()}
      title={title}
      description={description}
      data-testid="extra-commits-revert-dialog"
      footer={
        <>
          <Button data-testid="cancel-revert-button" onClick={onCancel}>
            Cancel
          </Button>
          {action === "retry" && (
            <Button
              disabled={actionsDisabled}
              data-testid="retry-from-current-code-button"
              onClick={onRetryFromCurrentCode}
            >
              Retry from current code
            </Button>
          )}
          <Button
            variant="danger"
            disabled={actionsDisabled}
            data-testid="confirm-revert-anyway-button"
            onClick={onConfirm}
          >
            {confirm}
          </Button>
        </>
      }
    >
      <ul className="max-h-sm divide-y overflow-y-auto rounded-2 border bg-sunken *:px-3 *:py-1.5">
        {files.map((file) => (
          <li key={file} className="truncate font-mono text-code" title={file}>
            {file}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
