/*
 * Provides the text area and buttons for writing a plan comment, and the quote shown above them.
 * The form keeps the raw text and passes the trimmed one to its owner, which does the storing; the
 * other callbacks just tell how the user left the form.
 */
import { type KeyboardEvent, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface CommentFormProps {
  /**
   * Read once, when the form mounts; a later change doesn't alter the text.
   */
  initialText?: string;
  submitLabel: string;
  /** Receives the trimmed text with each key: the buttons that send it or accept the plan take it along. */
  onChange(comment: string): void;
  onSubmit(): void;
  onCancel(): void;
  onEscape(): void;
}

export function CommentForm({
  initialText = "",
  submitLabel,
  onChange,
  onSubmit,
  onCancel,
  onEscape,
}: CommentFormProps) {
  const { t } = useTranslator("home");
  const [text, setText] = useState(initialText);
  const comment = text.trim();
  const onKeyDown = (event: KeyboardEvent) => {
    // Follows the same rule as the submit button: a text of blanks trims to "" and can't be
    // submitted.
    if (event.key === "Enter" && (event.metaKey || event.ctrlKey) && comment) onSubmit();
    if (event.key !== "Escape") return;
    // The popover around the form stays open.
    event.stopPropagation();
    onEscape();
  };
  return (
    <>
      <TextArea
        autoFocus
        rows={2}
        aria-label={t("preview.planPanel.comment")}
        placeholder={t("preview.planPanel.addComment3")}
        className="max-h-[160px]"
        value={text}
        onChange={(event) => {
          // The untrimmed text stays in the field, as otherwise a space typed at the end would
          // vanish before the next word.
          setText(event.target.value);
          onChange(event.target.value.trim());
        }}
        onKeyDown={onKeyDown}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" onClick={onCancel}>
          {t("common:cancel")}
        </Button>
        <Button size="sm" variant="ink" disabled={!comment} onClick={onSubmit}>
          {submitLabel}
        </Button>
      </div>
    </>
  );
}

export function Quote({ text }: { text: string }) {
  return (
    <blockquote className="line-clamp-3 min-w-0 flex-1 border-l-mark border-warn-line pl-2 text-small wrap-anywhere text-2 italic">
      {text}
    </blockquote>
  );
}
