/*
 * Asks the user to confirm an undo, redo or retry and collects what should survive it. The files,
 * the doubtful files and the data of the confirmation decide the title, the description and the
 * sections shown. Two local choices, about doubtful files and about data, travel to onConfirm
 * together; cancelling or retrying from the current code passes neither on.
 */
import { useState } from "react";
import { losesData } from "#bridge/shared/data-return.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { RadioGroup } from "#ui/kit/radio-group.tsx";
import { DataReturnNotes } from "#ui/shared/versions/data-return-notes.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { KeptAtUndo, LastTurnAction, PendingTurnConfirmation } from "./use-last-turn.ts";

interface UndoRetryConfirmDialogProps {
  confirmation: PendingTurnConfirmation;
  /**
   * Blocks both ways of going ahead, while cancelling stays possible.
   */
  actionsDisabled: boolean;
  onCancel: () => void;
  onConfirm: (kept: KeptAtUndo) => void;
  onRetryFromCurrentCode: () => void;
}

/**
 * The Record type makes a new LastTurnAction a type error until it has its texts. These are phrase
 * keys, translated at render by t.
 */
const texts: Record<LastTurnAction, { title: Phrase; description: Phrase; confirm: Phrase }> = {
  undo: {
    title: phrase("chat:transcript.lastTurn.undoRevertAdditionalChanges"),
    description: phrase("chat:transcript.lastTurn.filesChangedAgainAfter"),
    confirm: phrase("chat:transcript.lastTurn.undoAnyway"),
  },
  redo: {
    title: phrase("chat:transcript.lastTurn.redoRevertAdditionalChanges"),
    description: phrase("chat:transcript.lastTurn.filesChangedAfterUndo"),
    confirm: phrase("chat:transcript.lastTurn.redoAnyway"),
  },
  retry: {
    title: phrase("chat:transcript.lastTurn.howWouldLikeRetry"),
    description: phrase("chat:transcript.lastTurn.filesChangedAgainAfterResponse"),
    confirm: phrase("chat:transcript.lastTurn.restoreRetry"),
  },
};

/** Lists what an undo, a redo or a retry would revert besides the last answer. */
export function UndoRetryConfirmDialog({
  confirmation: { action, files, doubtful, data },
  actionsDisabled,
  onCancel,
  onConfirm,
  onRetryFromCurrentCode,
}: UndoRetryConfirmDialogProps) {
  const { t } = useTranslator("chat");
  // Nobody but the user knows whose work it is.
  const [leavesDoubtful, setLeavesDoubtful] = useState(doubtful.length > 0 ? null : false);
  // Like the choice above, this takes its starting value at mount, so a different confirmation
  // needs a fresh mount to reset it. The choice above starts as null when there are doubtful
  // files, which keeps the confirm button disabled until the user picks an option; with none it
  // starts as false and nothing is asked.
  const [leavesData, setLeavesData] = useState(false);
  const { title, description, confirm } = texts[action];
  // The sum is compared with 0, so both lists must be empty and no data lost. This replaces the
  // title for any action.
  const losesNothing = files.length + doubtful.length === 0 && !losesData(data);
  // Leaves doubtful files out on purpose of the count: with no files, two doubtful ones and no
  // data loss, losesNothing is false but this is true, so an undo gets the plain undo title
  // instead of the one about additional changes.
  const revertsOnlyAnswer = files.length === 0 && !losesData(data);
  const ownTitle =
    action === "undo" && revertsOnlyAnswer ? t("transcript.lastTurn.undo") : t(title);
  // The dialog is open for as long as it is mounted, so the parent must unmount it. Any request to
  // close goes to onCancel. In onConfirm, comparing with true turns the nullable choice into a
  // boolean; the disabled button has already ruled out null.
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onCancel()}
      title={losesNothing ? t("dataReturn.onlyStays") : ownTitle}
      description={files.length > 0 ? t(description) : undefined}
      data-testid="extra-commits-revert-dialog"
      footer={
        <>
          <Button data-testid="cancel-revert-button" onClick={onCancel}>
            {t("common:cancel")}
          </Button>
          {action === "retry" && (
            <Button
              disabled={actionsDisabled}
              data-testid="retry-from-current-code-button"
              onClick={onRetryFromCurrentCode}
            >
              {t("transcript.lastTurn.retryFromCurrentCode")}
            </Button>
          )}
          <Button
            variant="danger"
            disabled={actionsDisabled || leavesDoubtful === null}
            data-testid="confirm-revert-anyway-button"
            onClick={() => onConfirm({ leavesData, leavesDoubtful: leavesDoubtful === true })}
          >
            {t(confirm)}
          </Button>
        </>
      }
    >
      <div className="grid gap-3">
        {files.length > 0 && <Files files={files} />}
        {doubtful.length > 0 && (
          <div className="grid gap-2">
            <p>{t("transcript.lastTurn.alsoChanged")}</p>
            <Files files={doubtful} />
            <RadioGroup
              aria-label={t("transcript.lastTurn.alsoChanged")}
              value={leavesDoubtful}
              onValueChange={setLeavesDoubtful}
              options={[
                { value: true, label: t("transcript.lastTurn.leaveThem") },
                { value: false, label: t("transcript.lastTurn.undoThemToo") },
              ]}
            />
          </div>
        )}
        <DataReturnNotes data={data} isDataLeft={leavesData} onLeaveData={setLeavesData} />
      </div>
    </Dialog>
  );
}

/**
 * Paths serve as keys, so a list must not name a file twice. A long path is cut, and its title
 * shows it whole.
 */
function Files({ files }: { files: string[] }) {
  return (
    <ul className="max-h-sm divide-y overflow-y-auto rounded-2 border bg-sunken *:px-3 *:py-1.5">
      {files.map((file) => (
        <li key={file} className="truncate font-mono text-code" title={file}>
          {file}
        </li>
      ))}
    </ul>
  );
}
