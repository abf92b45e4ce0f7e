/*
 * Puts a yes-or-no question to the user and passes the answer on as "y" or "n". Either button
 * answers and then closes the toast, whereas the close button calls just `onClose`, so the asker
 * gets no answer from it.
 */
import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { useTranslator } from "../translations/translator.ts";

interface InputRequiredToastProps {
  message: string;
  onResponse: (answer: "y" | "n") => void;
  onClose: () => void;
}

export function InputRequiredToast({ message, onResponse, onClose }: InputRequiredToastProps) {
  const { t } = useTranslator("home");
  // Builds the click handler for one answer, so `answer("y")` in the markup sends nothing until
  // the click.
  const answer = (text: "y" | "n") => () => {
    onResponse(text);
    onClose();
  };
  return (
    <Toast
      variant="ask"
      title={t("base.toasts.inputRequired")}
      closeLabel={t("common:close")}
      onClose={onClose}
    >
      {/* Begins at the end of a long text: there is the question. */}
      <div
        role="group"
        aria-label={t("base.toasts.inputRequired")}
        tabIndex={0}
        className="flex max-h-sm flex-col-reverse overflow-y-auto"
      >
        <p className="whitespace-pre-wrap">{withoutBlankLines(message)}</p>
      </div>
      <div className="mt-2 flex gap-2">
        <Button size="sm" variant="ask" onClick={answer("y")}>
          {t("common:yes")}
        </Button>
        <Button size="sm" onClick={answer("n")}>
          {t("common:no")}
        </Button>
      </div>
    </Toast>
  );
}

/**
 * Trims each line before dropping the empty ones, so lines of mere spaces go too: "\n  Install
 * now?\n\n    (y/N)  " becomes "Install now?\n(y/N)".
 */
function withoutBlankLines(text: string): string {
  return text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .join("\n");
}
