import { Pencil } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Enter saves one line, Ctrl or Cmd with Enter saves several, and Escape cancels. */
export function editorKeys(multiline: boolean, save: () => void, cancel: () => void) {
  return (event: KeyboardEvent) => {
    if (event.key === "Escape") cancel();
    else if (event.key === "Enter" && (!multiline || event.ctrlKey || event.metaKey)) save();
  };
}

interface DraftEditorProps {
  /** What is edited, for the names of the controls. */
  name: string;
  value: string;
  multiline?: boolean;
  mono?: boolean;
  /** Receives the new text, or nothing when it stays as it was. */
  onDone: (text?: string) => void;
}

function DraftEditor({ name, value, multiline = false, mono, onDone }: DraftEditorProps) {
  const { t } = useTranslator("chat");
  const [draft, setDraft] = useState(value);
  const text = draft.trim();
  const save = () => onDone(text && text !== value ? text : undefined);
  const onKeyDown = editorKeys(multiline, save, () => onDone());
  const field = { autoFocus: true, "aria-label": name, value: draft, mono, onKeyDown };
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      {multiline ? (
        <TextArea {...field} onChange={(event) => setDraft(event.target.value)} />
      ) : (
        <TextField {...field} onValueChange={(next) => setDraft(next)} />
      )}
      <div className="flex justify-end gap-1">
        <Button
          variant="ghost"
          size="sm"
          aria-label={t("transcript.cards.cancelEditing", { name })}
          onClick={() => onDone()}
        >
          {t("common:cancel")}
        </Button>
        <Button
          size="sm"
          aria-label={t("transcript.cards.save", { name })}
          disabled={!text}
          onClick={save}
        >
          {t("common:save")}
        </Button>
      </div>
    </div>
  );
}

interface BlueprintFieldEditorProps extends Omit<DraftEditorProps, "onDone"> {
  /** Without it the text is only shown. */
  onEdit?: (text: string) => void;
  /** Shows the text; by default it stands as it is. */
  children?: ReactNode;
}

/** A text with a button that edits it in place. */
export function BlueprintFieldEditor({ onEdit, children, ...editor }: BlueprintFieldEditorProps) {
  const { t } = useTranslator("chat");
  const [isEditing, setEditing] = useState(false);
  const finish = (text?: string) => {
    setEditing(false);
    if (text) onEdit?.(text);
  };
  if (isEditing && onEdit) return <DraftEditor {...editor} onDone={finish} />;

  if (!editor.value && onEdit)
    return (
      <Button
        variant="ghost"
        size="sm"
        className="-ml-2 self-start"
        onClick={() => setEditing(true)}
      >
        <Pencil />
        {t("transcript.cards.add", { name: editor.name })}
      </Button>
    );
  return (
    <div className="group/field flex min-w-0 flex-1 items-start gap-1">
      <div
        className={cn(
          "min-w-0 flex-1 py-0.5 wrap-anywhere",
          editor.mono && "font-mono text-code whitespace-pre-wrap text-2",
        )}
      >
        {children ?? editor.value}
      </div>
      {onEdit && (
        <IconButton
          size="sm"
          label={t("transcript.cards.edit", { name: editor.name })}
          className="opacity-0 group-hover/field:opacity-100 focus-visible:opacity-100"
          onClick={() => setEditing(true)}
        >
          <Pencil />
        </IconButton>
      )}
    </div>
  );
}
