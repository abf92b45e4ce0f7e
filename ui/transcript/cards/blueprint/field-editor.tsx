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

interface FieldDraft {
  value: string;
  onEdit: (text: string) => void;
  onClose: () => void;
}

/**
 * A text that is edited in place. Each change is passed on at once: neither the button that approves the
 * whole nor a quit may miss what stands here.
 */
export function useFieldDraft({ value, onEdit, onClose }: FieldDraft) {
  const [earlier] = useState(value);
  const [draft, setDraft] = useState(value);
  const change = (text: string) => {
    setDraft(text);
    const next = text.trim() || earlier;
    if (next !== value) onEdit(next);
  };
  const cancel = () => {
    change(earlier);
    onClose();
  };
  return { draft, change, cancel };
}

interface DraftEditorProps extends FieldDraft {
  /** What is edited, for the names of the controls. */
  name: string;
  multiline?: boolean;
  mono?: boolean;
}

function DraftEditor({ name, multiline = false, mono, ...edited }: DraftEditorProps) {
  const { t } = useTranslator("chat");
  const { draft, change, cancel } = useFieldDraft(edited);
  const { onClose } = edited;
  const onKeyDown = editorKeys(multiline, onClose, cancel);
  const field = { autoFocus: true, "aria-label": name, value: draft, mono, onKeyDown };
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      {multiline ? (
        <TextArea {...field} onChange={(event) => change(event.target.value)} />
      ) : (
        <TextField {...field} onValueChange={(text) => change(text)} />
      )}
      <div className="flex justify-end gap-1">
        <Button
          variant="ghost"
          size="sm"
          aria-label={t("transcript.cards.cancelEditing", { name })}
          onClick={cancel}
        >
          {t("common:cancel")}
        </Button>
        <Button
          size="sm"
          aria-label={t("transcript.cards.save", { name })}
          disabled={!draft.trim()}
          onClick={onClose}
        >
          {t("common:save")}
        </Button>
      </div>
    </div>
  );
}

interface BlueprintFieldEditorProps extends Omit<DraftEditorProps, "onEdit" | "onClose"> {
  /** Without it the text is only shown. */
  onEdit?: (text: string) => void;
  /** Shows the text; by default it stands as it is. */
  children?: ReactNode;
}

/** A text with a button that edits it in place. */
export function BlueprintFieldEditor({ onEdit, children, ...editor }: BlueprintFieldEditorProps) {
  const { t } = useTranslator("chat");
  const [isEditing, setEditing] = useState(false);
  if (isEditing && onEdit)
    return <DraftEditor {...editor} onEdit={onEdit} onClose={() => setEditing(false)} />;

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
