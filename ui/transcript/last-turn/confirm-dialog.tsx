import { countOf } from "#bridge/shared/count-of.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { versionRowTitle } from "./version-rules.ts";
import { Age } from "#ui/shared/age.tsx";
import type { PendingTurnConfirmation } from "./use-last-turn.ts";

interface UndoRetryConfirmDialogProps {
  confirmation: PendingTurnConfirmation;
  actionsDisabled: boolean;
  onCancel: () => void;
  onConfirm: () => void;
  onRetryFromCurrentCode: () => void;
}

/** Lists what an undo or a retry would revert besides the last answer. */
export function UndoRetryConfirmDialog({
  confirmation,
  actionsDisabled,
  onCancel,
  onConfirm,
  onRetryFromCurrentCode,
}: UndoRetryConfirmDialogProps) {
  const { rollback, resend, uncommittedFileCount } = confirmation;
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onCancel()}
      title={resend ? "How would you like to retry?" : "Undo will revert additional changes"}
      description={explain(confirmation)}
      data-testid="extra-commits-revert-dialog"
      footer={
        <>
          <Button data-testid="cancel-revert-button" onClick={onCancel}>
            Cancel
          </Button>
          {resend && (
            <Button
              disabled={actionsDisabled}
              data-testid="retry-from-current-code-button"
              onClick={onRetryFromCurrentCode}
            >
              Retry from current code
            </Button>
          )}
          {uncommittedFileCount === 0 && (
            <Button
              variant="danger"
              disabled={actionsDisabled}
              data-testid="confirm-revert-anyway-button"
              onClick={onConfirm}
            >
              {resend ? "Restore and retry" : "Undo anyway"}
            </Button>
          )}
        </>
      }
    >
      <ul className="max-h-sm divide-y overflow-y-auto rounded-2 border bg-sunken *:px-3 *:py-1.5">
        {uncommittedFileCount > 0 && (
          <li>
            <div className="font-medium">
              {countOf(uncommittedFileCount, "uncommitted file change")}
            </div>
            <div className="text-micro text-3">Not committed to version history</div>
          </li>
        )}
        {rollback.extraCommits.map(({ oid, message, timestamp }) => (
          <li key={oid}>
            <div className="truncate font-medium">{versionRowTitle(message)}</div>
            <div className="text-micro text-3">
              <Age of={new Date(timestamp * 1000)} />
            </div>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}

function explain({ rollback, resend, uncommittedFileCount }: PendingTurnConfirmation): string {
  const count = rollback.extraCommits.length;
  const commitsWere = count === 1 ? "commit was" : "commits were";
  if (!resend)
    return `Besides this message's changes, ${count} more ${commitsWere} made afterwards. Undoing will also revert them:`;
  if (uncommittedFileCount === 0)
    return `${count} newer ${commitsWere} made after this response. Retry from the current code to keep them, or restore and retry to revert them:`;
  const andCommits = count > 0 ? ` and ${countOf(count, "newer commit")}` : "";
  return `Your app has ${countOf(uncommittedFileCount, "uncommitted file change")}${andCommits}. Please commit your changes before using Restore and retry. You can still retry from the current code now.`;
}
