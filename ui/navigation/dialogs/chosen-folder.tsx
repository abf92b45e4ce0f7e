/*
 * Shows a picked folder's path under a label, with a button that calls onClear; the choice itself
 * is held by the owner.
 */
import { X } from "lucide-react";
import { Card } from "#ui/kit/card.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";

interface ChosenFolderProps {
  label: string;
  path: string;
  clearLabel: string;
  onClear: () => void;
  disabled: boolean;
}

/** A folder that the user has picked, and the way to pick another one. */
export function ChosenFolder({ label, path, clearLabel, onClear, disabled }: ChosenFolderProps) {
  // The path may shrink and break at any character, so a long one without spaces wraps inside the
  // card instead of pushing the button out.
  return (
    <div className="flex flex-col gap-1">
      <span className="font-medium">{label}</span>
      <Card variant="sunken" className="flex items-start gap-2 py-1 pr-1 pl-2.5">
        <code className="min-w-0 flex-1 py-0_5 text-code wrap-anywhere">{path}</code>
        <IconButton size="sm" label={clearLabel} disabled={disabled} onClick={onClear}>
          <X />
        </IconButton>
      </Card>
    </div>
  );
}
