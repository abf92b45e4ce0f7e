/*
 * Shows an error text in a toast, with a button that copies it and, if given, one that runs an
 * action. The component keeps just the short-lived "copied" state; how long the toast lives is up
 * to the caller, which hears of a copy through `onCopied` and of closing through `onClose`.
 */
import { Check, Copy, ExternalLink } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { useTranslator } from "../translations/translator.ts";
import type { ToastAction } from "./toasts.tsx";

const copiedDurationMs = 2000;

interface ErrorToastProps {
  message: string;
  action: ToastAction | undefined;
  /**
   * Called after the clipboard took the text; `showError` then shows the toast again under its id,
   * without a time limit.
   */
  onCopied: () => void;
  onClose: () => void;
}

export function ErrorToast({ message, action, onCopied, onClose }: ErrorToastProps) {
  const { t } = useTranslator("home");
  const [isCopied, setCopied] = useState(false);

  // Copying again while the label says "copied" changes no state, so the two seconds count from
  // the first copy.
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), copiedDurationMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = () =>
    void navigator.clipboard.writeText(message).then(
      () => {
        // If the clipboard refuses, neither call runs: the label stays and the toast keeps its
        // duration.
        setCopied(true);
        onCopied();
      },
      () => {},
    );

  return (
    <Toast
      variant="danger"
      title={t("chat:errorBox")}
      closeLabel={t("base.toasts.closeError")}
      onClose={onClose}
      actions={
        <IconButton
          size="sm"
          label={isCopied ? t("base.toasts.copied") : t("base.toasts.copyErrorDetails")}
          onClick={copy}
        >
          {isCopied ? <Check /> : <Copy />}
        </IconButton>
      }
    >
      <div
        role="group"
        aria-label={t("base.toasts.errorDetails")}
        // Long texts scroll, also by keyboard.
        tabIndex={0}
        className="max-h-sm overflow-y-auto whitespace-pre-wrap"
      >
        {message}
      </div>
      {action && (
        <Button
          size="sm"
          className="mt-2"
          onClick={() => {
            // The action runs first; should it throw, the toast stays open.
            action.onClick();
            onClose();
          }}
        >
          <ExternalLink />
          {String(action.label)}
        </Button>
      )}
    </Toast>
  );
}
