import { toast } from "sonner";
import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import type { Phrase } from "../translations/text-keys.ts";
import { ErrorToast } from "./error-toast.tsx";
import { InputRequiredToast } from "./input-required-toast.tsx";

export interface ToastAction {
  label: string | Phrase;
  onClick: () => void;
}

/** As long as a text takes to read, since it may name the place of what was replaced. */
const readingTimeMs = (text: string, least: number) => Math.max(least, text.length * 100);

export function showSuccess(message: string | Phrase, options?: { duration: number }): void {
  toast.success(String(message), options);
}

/** Of those with the same id, only the last is shown. */
export function showInfo(message: string | Phrase, options?: { id: string }): void {
  toast.info(String(message), options);
}

/** The same text is shown once, however often it is told. */
export function showWarning(message: string | Phrase): void {
  const text = String(message);
  toast.warning(text, { id: text, duration: readingTimeMs(text, 4_000) });
  console.warn(text);
}

/** Shows any thrown value. The toast stays if it has an action, or once its text was copied. */
export function showError(error: unknown, { action }: { action?: ToastAction } = {}): void {
  const message = String(error);
  // A phrase would be logged as its key.
  console.error(error instanceof Error ? error : message);
  const show = (duration: number, id?: string | number) =>
    toast.custom(
      (shownId) => (
        <ErrorToast
          message={message}
          action={action}
          onCopied={() => show(Infinity, shownId)}
          onClose={() => toast.dismiss(shownId)}
        />
      ),
      { duration, ...(id !== undefined && { id }) },
    );
  show(action ? Infinity : readingTimeMs(message, 8_000));
}

/** Asks the question of a running app; returns the toast's id. Closing it sends no answer. */
export function showInputRequiredToast(
  message: string,
  onResponse: (answer: "y" | "n") => void,
): string | number {
  return toast.custom(
    (id) => (
      <InputRequiredToast
        message={message}
        onResponse={onResponse}
        onClose={() => toast.dismiss(id)}
      />
    ),
    { duration: Infinity },
  );
}

interface Notice {
  title: string | Phrase;
  description: string | Phrase;
  action?: ToastAction;
}

/** A plain notice that may offer one thing to do. */
export function noticeToast({ title, description, action }: Notice): void {
  toast.custom((id) => (
    <Toast title={String(title)} onClose={() => toast.dismiss(id)}>
      <p className="text-2">{String(description)}</p>
      {action && (
        <Button
          size="sm"
          className="mt-2"
          onClick={() => {
            action.onClick();
            toast.dismiss(id);
          }}
        >
          {String(action.label)}
        </Button>
      )}
    </Toast>
  ));
}
