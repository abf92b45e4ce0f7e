import { Redo2, Undo2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { EditSession } from "./edit-session.ts";
import { type History, type HistoryStep, redo, undo } from "./history.ts";

/** A bar of small controls that wraps in a narrow pane. */
export function Toolbar({ children }: { children: ReactNode }) {
  return (
    <div className="flex min-h-bar shrink-0 flex-wrap items-center gap-0.5 border-b px-2 py-1">
      {children}
    </div>
  );
}

export const ToolbarRule = () => <span className="mx-1 h-box border-l" />;

interface HistoryControlsProps {
  history: History<unknown>;
  onTravel: (step: HistoryStep) => void;
}

export function HistoryControls({ history, onTravel }: HistoryControlsProps) {
  const { t } = useTranslator("home");
  return (
    <>
      <IconButton
        size="sm"
        label={t("files.office.undoCtrlZ")}
        disabled={history.past.length === 0}
        onClick={() => onTravel(undo)}
      >
        <Undo2 />
      </IconButton>
      <IconButton
        size="sm"
        label={t("files.office.redoCtrlY")}
        disabled={history.future.length === 0}
        onClick={() => onTravel(redo)}
      >
        <Redo2 />
      </IconButton>
      <ToolbarRule />
    </>
  );
}

export interface SavedFileProps {
  fileLabel: string;
  /** Loads the file again as it is on the disk. */
  onDiscard: () => void;
}

export function SaveControls({
  fileLabel,
  onDiscard,
  session,
}: SavedFileProps & { session: EditSession }) {
  const { t } = useTranslator("home");
  const [isAsking, setAsking] = useState(false);
  const { isDirty } = session;
  const { isSaving } = session.state;
  return (
    <div className="flex min-w-0 flex-1 basis-thumb-lg items-center justify-end gap-2 pl-2">
      <span className="truncate font-mono text-micro text-3">{fileLabel}</span>
      {isDirty && <span className="text-accent">•</span>}
      {isDirty && (
        <Button size="sm" variant="ghost" disabled={isSaving} onClick={() => setAsking(true)}>
          {t("files.office.discard")}
        </Button>
      )}
      <Button
        size="sm"
        variant="ink"
        busy={isSaving}
        disabled={!isDirty}
        onClick={() => void session.save()}
      >
        {t("common:save")}
      </Button>
      <ConfirmDialog
        isOpen={isAsking}
        title={t("files.office.discardEdits")}
        message={t("files.office.fileShownAgainAs")}
        confirmText={t("files.office.discardEdits2")}
        onConfirm={() => {
          setAsking(false);
          onDiscard();
        }}
        onCancel={() => setAsking(false)}
      />
    </div>
  );
}
