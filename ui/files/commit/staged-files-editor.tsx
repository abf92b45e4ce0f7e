/*
 * Offers the uncommitted files for a commit: one button opens the commit dialog, and the menu
 * beside it lists the files, each of which opens its diff. Button, menu and dialog share one model
 * from the commit hook, so a diff chosen in the menu and the dialog's own state stay in one place.
 * The list of files comes from the repository status and feeds the model as well as the menu.
 */
import { ChevronDown, GitCommitHorizontal } from "lucide-react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Menu, MenuItem, MenuLabel, MenuSeparator } from "#ui/kit/menu.tsx";
import { ChangedFile } from "#ui/shared/versions/commit/changed-file.tsx";
import { CommitDialog } from "#ui/shared/versions/commit/commit-dialog.tsx";
import { useCommitDialog } from "#ui/shared/versions/commit/use-commit-dialog.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Handed to the shared dialog, so that tests can find the one opened from the editor.
 */
const testIds = {
  dialog: "editor-commit-dialog",
  message: "editor-commit-message-input",
  files: "editor-commit-files-list",
  commit: "editor-commit-confirm-button",
};

/** The commit menu of the code view. It must stay mounted while a file's diff is shown. */
export function StagedFilesEditor({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  // The flag disables both buttons when nothing is uncommitted. The list can still run empty while
  // the menu is open, and then the menu shows a disabled entry.
  const { uncommittedFiles: files, hasUncommittedFiles } = useUncommittedFiles(appId);
  const model = useCommitDialog({ source: "editor", appId }, files);
  // Badge, menu label and dialog heading use this one number, so they cannot disagree.
  const count = files.length;
  return (
    <div data-testid="commit-menu" className="flex shrink-0">
      <Button
        size="sm"
        disabled={!hasUncommittedFiles}
        data-testid="editor-commit-button"
        className="rounded-r-[0]"
        onClick={model.open}
      >
        <GitCommitHorizontal />
        {t("preview.commit")}
        {hasUncommittedFiles && <Badge className="h-box px-1">{count}</Badge>}
      </Button>
      <Menu
        align="end"
        className="w-md"
        trigger={
          <Button
            size="sm"
            aria-label={t("preview.stagedFiles")}
            disabled={!hasUncommittedFiles}
            data-testid="staged-files-trigger"
            className="-ml-px rounded-l-[0] px-1"
          >
            <ChevronDown />
          </Button>
        }
      >
        <MenuLabel>{t("preview.stagedFilesWithCount", { count })}</MenuLabel>
        <MenuSeparator />
        {files.map((file) => (
          <MenuItem
            key={file.path}
            data-testid="staged-file-item"
            onClick={() => model.showDiff(file.path)}
          >
            <ChangedFile file={file} />
          </MenuItem>
        ))}
        {!hasUncommittedFiles && <MenuItem disabled>{t("preview.noStagedChanges")}</MenuItem>}
      </Menu>
      <CommitDialog
        model={model}
        title={t("preview.commitChanges")}
        description={t("preview.commitDialogDescription")}
        filesHeading={t("preview.filesToCommit", { count })}
        testIds={testIds}
      />
    </div>
  );
}
