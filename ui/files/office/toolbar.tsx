/*
 * Supplies the bar above an editor and the groups that different editors share in it: undo and
 * redo, and saving or discarding. The groups own no document. HistoryControls hands a step
 * function to its owner, and SaveControls calls save on the session or, once a dialog is
 * confirmed, the owner's onDiscard.
 */
import { Redo2, Undo2 } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { besideEditor } from "../beside-editor.ts";
import type { EditSession } from "./edit-session.ts";
import { type History, type HistoryStep, redo, undo } from "./history.ts";

/** A bar of groups of small controls beside an editor, which wraps in a narrow pane. */
export function Toolbar({ children }: { children: ReactNode }) {
  // Each group draws a line at its left edge. The inner row is shifted one pixel to the left and
  // the outer box clips it, so both classes are needed to hide that line wherever a row starts.
  return (
    <div {...besideEditor} className="@container shrink-0 overflow-clip border-b">
      {/* The line before the first group of each row lies outside. */}
      <div className="-ml-px flex min-h-bar flex-wrap items-center gap-y-0.5 py-1">{children}</div>
    </div>
  );
}

interface ToolbarGroupProps {
  className?: string;
  children: ReactNode;
}

/**
 * The separator is an absolutely placed pseudo-element and takes no room among the controls. A
 * caller can turn it off, as SaveControls does with before:hidden.
 */
export function ToolbarGroup({ className, children }: ToolbarGroupProps) {
  return (
    <div
      className={cn(
        "relative flex min-w-0 items-center gap-0.5 px-2 before:absolute before:left-0 before:h-box before:border-l",
        className,
      )}
    >
      {children}
    </div>
  );
}

interface HistoryControlsProps {
  /**
   * The type of the entries does not matter, since only the lengths of past and future are read.
   */
  history: History<unknown>;
  /**
   * Receives the undo or redo function itself, which the owner applies to its history.
   */
  onTravel: (step: HistoryStep) => void;
}

export function HistoryControls({ history, onTravel }: HistoryControlsProps) {
  const { t } = useTranslator("home");
  return (
    <ToolbarGroup>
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
    </ToolbarGroup>
  );
}

export interface SavedFileProps {
  fileLabel: string;
  /** Loads the file again as it is on the disk. The user types on where he was. */
  onDiscard: (focused: Element | null) => Promise<void>;
}

export function SaveControls({
  fileLabel,
  onDiscard,
  session,
}: SavedFileProps & { session: EditSession }) {
  const { t } = useTranslator("home");
  const [isAsking, setAsking] = useState(false);
  const [isDiscarding, setDiscarding] = useState(false);
  const focused = useRef<Element>(null);
  // Nothing here subscribes to the session, so the parent has to render again when either flag
  // changes.
  const { isDirty } = session;
  const { isSaving } = session.state;
  return (
    <ToolbarGroup className="flex-1 basis-thumb-lg justify-end gap-2 before:hidden">
      <span className="truncate font-mono text-micro text-3">{fileLabel}</span>
      {isDirty && <span className="text-accent">•</span>}
      {isDirty && (
        <Button
          size="sm"
          variant="ghost"
          disabled={isSaving}
          onClick={() => {
            // Has to be read before the dialog opens and may take the focus. The ref holds it
            // until onDiscard gets it on confirmation.
            focused.current = document.activeElement;
            setAsking(true);
          }}
        >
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
        confirmDisabled={isDiscarding}
        onConfirm={() => {
          // Disables the confirm button, so that a second press cannot start another load while
          // the first is running.
          setDiscarding(true);
          // What he types until it is done would stand in the text that goes.
          void onDiscard(focused.current).finally(() => {
            // This runs whether the load succeeded or failed, so the dialog closes in both cases
            // and the button works again the next time.
            setDiscarding(false);
            setAsking(false);
          });
        }}
        onCancel={() => setAsking(false)}
      />
    </ToolbarGroup>
  );
}
