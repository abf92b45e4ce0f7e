/*
 * Asks for each name that is already taken whether to rename, overwrite or skip. The choices are
 * local state in an array parallel to `names`, and applying hands over the whole array, while
 * cancelling only asks the owner to close. Position is the sole link between a name and its
 * choice, so `names` must not change while the dialog is mounted.
 */
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { ConflictChoice } from "./transfers.ts";

const options = [
  { value: "rename", label: phrase("home:files.manager.rename") },
  { value: "overwrite", label: phrase("home:files.manager.overwrite") },
  { value: "skip", label: phrase("home:files.manager.skip") },
] as const;

interface NameConflictDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * The same name can occur twice, when files from different folders go to one destination; the
   * rows are therefore keyed by index.
   */
  names: string[];
  /** Receives one choice for each name. */
  onResolve: (choices: ConflictChoice[]) => void;
}

export function NameConflictDialog({ names, onResolve, ...dialog }: NameConflictDialogProps) {
  const { t } = useTranslator("home");
  // Runs once per mount. Since each choice starts as "rename", applying without a change
  // overwrites nothing.
  const [choices, setChoices] = useState(() => names.map((): ConflictChoice => "rename"));
  return (
    <Dialog
      {...dialog}
      title={t("files.manager.nameConflict")}
      description={t("files.manager.fileOrFolderWith")}
      footer={
        <>
          <Button onClick={() => dialog.onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button variant="ink" disabled={!dialog.open} onClick={() => onResolve(choices)}>
            {t("files.manager.apply")}
          </Button>
        </>
      }
    >
      <ul className="flex max-h-md flex-col gap-2 overflow-y-auto p-px">
        {names.map((name, index) => (
          <li key={index} className="flex items-center gap-3">
            <span title={name} className="min-w-0 flex-1 truncate font-mono text-code">
              {name}
            </span>
            <Choice<ConflictChoice>
              aria-label={name}
              options={showOptions(options, t)}
              value={choices[index] ?? "rename"}
              onValueChange={(choice) => setChoices(choices.with(index, choice))}
            />
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
