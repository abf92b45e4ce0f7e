/*
 * Lays out the box around a composer's content: strips on top, then the attachment chips, the
 * caller's children and, during a drag, an overlay. It keeps no state itself; drag state,
 * attachments and the files waiting for confirmation come in with `files`, and the events go back
 * to its handlers.
 */
import { Paperclip } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "#ui/kit/cn.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AttachmentChips } from "./attachments/attachment-chips.tsx";
import { AttachmentTypeDialog } from "./attachments/attachment-type-dialog.tsx";
import type { Attachments } from "./attachments/use-attachments.ts";

/**
 * The other div props are spread last onto the box, so an `onDrop` given here replaces the one of
 * `files`. `className` is merged instead.
 */
interface ComposerFrameProps extends ComponentProps<"div"> {
  files: Attachments;
  /** The strips above the attachments. They scroll where the window is too low for them. */
  strips?: ReactNode;
  /**
   * Makes the box `inert`, so nothing in it can be focused or clicked. The type dialog is rendered
   * beside the box and stays usable.
   */
  disabled?: boolean;
}

/** The box of both composers: it takes dropped files and shows the attachments. */
export function ComposerFrame({
  files,
  strips,
  disabled = false,
  className,
  children,
  ...props
}: ComposerFrameProps) {
  return (
    <>
      <div
        aria-disabled={disabled || undefined}
        inert={disabled}
        onDragOver={files.handleDragOver}
        onDragLeave={files.handleDragLeave}
        onDrop={files.handleDrop}
        className={cn(
          "relative flex min-h-0 flex-col overflow-clip rounded-3 border border-line-field bg-paper -outline-offset-1 outline-accent transition-colors",
          "has-[[data-composer-editor]:focus]:border-accent has-[[data-composer-editor]:focus]:outline-2",
          files.isDraggingOver && "border-accent outline-2",
          disabled && "opacity-60",
          className,
        )}
        {...props}
      >
        {strips && <div className="max-h-[55vh] overflow-y-auto *:border-b">{strips}</div>}
        <AttachmentChips attachments={files.attachments} onRemove={files.removeAttachment} />
        {children}
        {files.isDraggingOver && <DropFilesOverlay />}
      </div>
      <AttachmentTypeDialog
        pendingFiles={files.pendingFiles}
        onConfirm={files.confirmPendingFiles}
        onCancel={files.cancelPendingFiles}
      />
    </>
  );
}

/**
 * Covers the whole box but takes no pointer events, so that dragging over it still reaches the box
 * and its handlers.
 */
function DropFilesOverlay() {
  const { t } = useTranslator("chat");
  return (
    <div className="pointer-events-none absolute inset-0 flex items-center justify-center gap-2 bg-accent-wash font-medium opacity-95">
      <Paperclip className="text-accent" />
      {t("dropFilesToAttach")}
    </div>
  );
}
