/*
 * Shows a file's path as a row of segments, followed by a save button and a dot for unsaved edits.
 * It keeps no state: the flags come from the parent, and a click only calls `onSave`.
 */
import { ChevronRight, Save } from "lucide-react";
import { Fragment } from "react";
import { Dot } from "#ui/kit/dot.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { besideEditor } from "../beside-editor.ts";

interface FileEditorHeaderProps {
  path: string;
  hasUnsavedChanges: boolean;
  /**
   * Disables the button during a save, even when newer edits are already waiting.
   */
  isSaving: boolean;
  onSave: () => void;
}

export function FileEditorHeader({
  path,
  hasUnsavedChanges,
  isSaving,
  onSave,
}: FileEditorHeaderProps) {
  const { t } = useTranslator("home");
  // Empty segments are dropped, so "/src//a.ts" gives "src" and "a.ts". The last one is the file
  // name, which shrinks less than its folders when space is short.
  const segments = path.split("/").filter(Boolean);
  return (
    <header
      {...besideEditor}
      className="flex h-bar shrink-0 items-center gap-1 border-b pr-2 pl-3 text-small text-2"
    >
      {segments.map((segment, index) => (
        <Fragment key={index}>
          {index > 0 && <ChevronRight className="text-3 icon-12" />}
          <span
            className={
              index < segments.length - 1 ? "shrink-10 truncate" : "truncate font-medium text-1"
            }
          >
            {segment}
          </span>
        </Fragment>
      ))}
      <IconButton
        size="sm"
        data-testid="save-file-button"
        label={t(hasUnsavedChanges ? "preview.saveChanges" : "preview.noUnsavedChanges")}
        disabled={!hasUnsavedChanges || isSaving}
        onClick={onSave}
      >
        <Save />
      </IconButton>
      {hasUnsavedChanges && <Dot variant="warn" label={t("preview.unsavedChanges")} />}
    </header>
  );
}
