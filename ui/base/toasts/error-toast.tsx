import { Check, Copy, ExternalLink } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import type { ToastAction } from "./toasts.tsx";

const copiedDurationMs = 2000;

interface ErrorToastProps {
  message: string;
  action: ToastAction | undefined;
  onCopied: () => void;
  onClose: () => void;
}

export function ErrorToast({ message, action, onCopied, onClose }: ErrorToastProps) {
  const [isCopied, setCopied] = useState(false);

  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), copiedDurationMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = () =>
    void navigator.clipboard.writeText(message).then(
      () => {
        setCopied(true);
        onCopied();
      },
      () => {},
    );

  return (
    <Toast
      variant="danger"
      title="Error"
      closeLabel="Close error"
      onClose={onClose}
      actions={
        <IconButton size="sm" label={isCopied ? "Copied" : "Copy error details"} onClick={copy}>
          {isCopied ? <Check /> : <Copy />}
        </IconButton>
      }
    >
      <div
        role="group"
        aria-label="Error details"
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
