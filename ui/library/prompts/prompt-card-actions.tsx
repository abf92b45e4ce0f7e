/*
 * Gives the card of a prompt its edit and delete buttons together with their dialogs. The pencil
 * sets a flag that opens the editor on this prompt, while the delete dialog calls the prompts hook
 * with the prompt's id.
 */
import { Pencil } from "lucide-react";
import { useState } from "react";
import type { PromptRecord } from "#bridge/contracts/prompt.ts";
import { DeleteItemDialog } from "#ui/kit/delete-item-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { usePrompts } from "#ui/base/data/use-prompts.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PromptEditorDialog } from "./prompt-editor-dialog.tsx";

export function PromptCardActions({ prompt }: { prompt: PromptRecord }) {
  const { t } = useTranslator("home");
  const { deletePrompt } = usePrompts();
  // The editor is rendered while this is false too, merely closed, so its hooks run for the card
  // in either state.
  const [isEditing, setEditing] = useState(false);
  // A failure shows up as a toast of its own.
  const remove = () => void deletePrompt(prompt.id).catch(() => {});
  return (
    <>
      <IconButton
        size="sm"
        label={t("library.prompts.editPrompt")}
        onClick={() => setEditing(true)}
      >
        <Pencil />
      </IconButton>
      <PromptEditorDialog open={isEditing} onOpenChange={setEditing} prompt={prompt} />
      <DeleteItemDialog itemName={prompt.title} itemType={t("library.prompt")} onDelete={remove} />
    </>
  );
}
