import { useState } from "react";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { CommitDialog } from "#ui/shared/versions/commit/commit-dialog.tsx";
import {
  type CommitDialogModel,
  useCommitDialog,
} from "#ui/shared/versions/commit/use-commit-dialog.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";

const testIds = {
  dialog: "commit-dialog",
  message: "commit-message-input",
  files: "changed-files-list",
  commit: "commit-button",
};

/** Offers to commit or discard what has changed since the app's last version. */
export function UncommittedChangesBanner({ appId }: { appId: number }) {
  const { uncommittedFiles, hasUncommittedFiles } = useUncommittedFiles(appId);
  return hasUncommittedFiles && <ChangesBanner appId={appId} files={uncommittedFiles} />;
}

function ChangesBanner({ appId, files }: { appId: number; files: readonly UncommittedFile[] }) {
  const model = useCommitDialog({ source: "banner", appId }, files);
  const [isConfirming, setConfirming] = useState(false);
  if (isConfirming && !model.isOpen) setConfirming(false);
  return (
    <div
      data-testid="uncommitted-files-banner"
      className="overflow-hidden px-3 pt-2 [scrollbar-gutter:stable]"
    >
      <Banner
        action={
          <Button size="sm" data-testid="review-commit-button" onClick={model.open}>
            Review & commit
          </Button>
        }
      >
        You have <strong className="font-semibold">{files.length}</strong> uncommitted{" "}
        {files.length === 1 ? "change" : "changes"}.
      </Banner>
      <CommitDialog
        model={model}
        title="Review & Commit Changes"
        description="Review your changes and enter a commit message."
        filesHeading={`Changed files (${files.length})`}
        testIds={testIds}
        secondaryAction={
          <Button
            variant="danger-line"
            disabled={model.isCommitting || model.isDiscarding || isConfirming}
            data-testid="discard-button"
            onClick={() => setConfirming(true)}
          >
            Discard all
          </Button>
        }
      >
        {isConfirming && <DiscardConfirmation model={model} onKeep={() => setConfirming(false)} />}
      </CommitDialog>
    </div>
  );
}

const focus = (button: HTMLElement | null) => button?.focus();

function DiscardConfirmation({ model, onKeep }: { model: CommitDialogModel; onKeep: () => void }) {
  const { files, isCommitting, isDiscarding } = model;
  return (
    <Banner variant="danger" title={`Discard changes to ${countOf(files.length, "file")}?`}>
      This cannot be undone.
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
          {isDiscarding ? "Discarding..." : "Yes, discard all"}
        </Button>
        <Button size="sm" disabled={isDiscarding} onClick={onKeep}>
          Keep changes
        </Button>
      </div>
    </Banner>
  );
}
