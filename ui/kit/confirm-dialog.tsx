/*
 * Puts a question with two buttons in a `Dialog` and reports the answer through `onConfirm` or
 * `onCancel`. It keeps no open state of its own: neither button closes anything, so the caller has
 * to clear `isOpen` in both callbacks. The cancel button and every close request of the `Dialog`
 * end in the same `onCancel`, which can run again as long as `isOpen` stays true.
 */
import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Button, type ButtonProps } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { useKitTexts } from "./texts.ts";

interface ConfirmDialogProps {
  isOpen: boolean;
  title: ReactNode;
  message: ReactNode;
  /**
   * Only null or undefined falls back to the kit's text; an empty string is kept and leaves the
   * button blank.
   */
  confirmText?: ReactNode;
  cancelText?: ReactNode;
  confirmVariant?: ButtonProps["variant"];
  confirmDisabled?: boolean;
  onConfirm: () => void;
  /** Also called by Escape and a click outside. */
  onCancel: () => void;
  /** What there is to say beyond the message. */
  children?: ReactNode;
}

/** Asks before something that can't be undone. */
export function ConfirmDialog({
  isOpen,
  title,
  message,
  confirmText,
  cancelText,
  confirmVariant = "danger",
  confirmDisabled,
  onConfirm,
  onCancel,
  children,
}: ConfirmDialogProps) {
  const texts = useKitTexts();
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && onCancel()}
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert className="text-danger" />
          {title}
        </span>
      }
      description={message}
      footer={
        <>
          <Button onClick={onCancel}>{cancelText ?? texts.cancel}</Button>
          <Button variant={confirmVariant} disabled={confirmDisabled} onClick={onConfirm}>
            {confirmText ?? texts.confirm}
          </Button>
        </>
      }
    >
      {children}
    </Dialog>
  );
}
