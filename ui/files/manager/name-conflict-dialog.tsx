import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import type { ConflictChoice } from "./transfers.ts";

const options = [
  { value: "rename", label: "Rename" },
  { value: "overwrite", label: "Overwrite" },
  { value: "skip", label: "Skip" },
] as const;

interface NameConflictDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  names: string[];
  /** Receives one choice for each name. */
  onResolve: (choices: ConflictChoice[]) => void;
}

export function NameConflictDialog({ names, onResolve, ...dialog }: NameConflictDialogProps) {
  const [choices, setChoices] = useState(() => names.map((): ConflictChoice => "rename"));
  return (
    <Dialog
      {...dialog}
      title="Name conflict"
      description="A file or folder with the same name already exists. Choose what to do for each."
      footer={
        <>
          <Button onClick={() => dialog.onOpenChange(false)}>Cancel</Button>
          <Button variant="ink" disabled={!dialog.open} onClick={() => onResolve(choices)}>
            Apply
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
              options={options}
              value={choices[index] ?? "rename"}
              onValueChange={(choice) => setChoices(choices.with(index, choice))}
            />
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
