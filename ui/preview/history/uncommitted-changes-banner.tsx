/*
 * Shows a banner while the app has uncommitted files, and opens a dialog from it to commit or
 * discard them. The outer component waits for a fresh file list; the inner one owns the model that
 * the banner, the dialog and the discard confirmation share. Discarding takes two clicks: the
 * first brings up the confirmation inside the dialog, the second calls the model.
 */
import { useState } from "react";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { CommitDialog } from "#ui/shared/versions/commit/commit-dialog.tsx";
import {
  type CommitDialogModel,
  useCommitDialog,
} from "#ui/shared/versions/commit/use-commit-dialog.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

const testIds = {
  dialog: "commit-dialog",
  message: "commit-message-input",
  files: "changed-files-list",
  commit: "commit-button",
};

/** Offers to commit or discard what has changed since the app's last version. */
export function UncommittedChangesBanner({ appId }: { appId: number }) {
  const { uncommittedFiles, hasUncommittedFiles, isStale } = useUncommittedFiles(appId);
  // The answer that ended a moment ago may have committed those that were found before.
  const [isCurrent, setCurrent] = useState(!isStale);
  // A latch: once the list has been fresh, a later refetch doesn't hide the banner again.
  // `RepositoryNotices` unmounts this component while an answer streams or is applied, so the wait
  // starts over afterwards. Setting the state during render lets React render again before it
  // paints.
  if (!isCurrent && !isStale) setCurrent(true);
  return (
    isCurrent && hasUncommittedFiles && <ChangesBanner appId={appId} files={uncommittedFiles} />
  );
}

/**
 * The dialog lives inside the banner, so when no uncommitted file is left, both unmount and the
 * state here is lost.
 */
function ChangesBanner({ appId, files }: { appId: number; files: readonly UncommittedFile[] }) {
  const { t } = useTranslator("home");
  const model = useCommitDialog({ source: "banner", appId }, files);
  const [isConfirming, setConfirming] = useState(false);
  // Closing the dialog takes the question back, or the next opening would start with the discard
  // confirmation already showing.
  if (isConfirming && !model.isOpen) setConfirming(false);
  return (
    <div
      data-testid="uncommitted-files-banner"
      className="overflow-hidden pt-2 pr-1 pl-3 [scrollbar-gutter:stable]"
    >
      <Banner
        action={
          <Button size="sm" data-testid="review-commit-button" onClick={model.open}>
            {t("chat:reviewAndCommit")}
          </Button>
        }
      >
        {richText(t("preview.history.uncommittedChanges", { count: files.length }), {
          strong: <strong className="font-semibold" />,
        })}
      </Banner>
      <CommitDialog
        model={model}
        title={t("chat:reviewCommitChanges")}
        description={t("chat:reviewChangesDescription")}
        filesHeading={t("preview.history.changedFiles", { count: files.length })}
        testIds={testIds}
        secondaryAction={
          <Button
            variant="danger-line"
            disabled={model.isCommitting || model.isDiscarding || isConfirming}
            data-testid="discard-button"
            onClick={() => setConfirming(true)}
          >
            {t("preview.history.discardAll")}
          </Button>
        }
      >
        {isConfirming && <DiscardConfirmation model={model} onKeep={() => setConfirming(false)} />}
      </CommitDialog>
    </div>
  );
}

/**
 * Kept outside the component for a stable identity. React calls a new ref function again after
 * each render, which would pull the focus back to the button.
 */
const focus = (button: HTMLElement | null) => button?.focus();

function DiscardConfirmation({ model, onKeep }: { model: CommitDialogModel; onKeep: () => void }) {
  const { t } = useTranslator("home");
  // Commit and discard exclude each other: a running commit disables the discard button, and a
  // running discard disables the way back.
  const { files, isCommitting, isDiscarding } = model;
  return (
    <Banner variant="danger" title={t("preview.history.discardChanges", { count: files.length })}>
      {t("preview.history.discardedAreKept")}
      <div className="mt-2 flex gap-2">
        <Button
          ref={focus}
          variant="danger"
          size="sm"
          busy={isDiscarding}
          disabled={isCommitting}
          data-testid="confirm-discard-button"
          onClick={model.discard}
        >
          {isDiscarding ? t("preview.history.discarding") : t("preview.history.yesDiscardAll")}
        </Button>
        <Button size="sm" disabled={isDiscarding} onClick={onKeep}>
          {t("preview.history.keepChanges")}
        </Button>
      </div>
    </Banner>
  );
}
