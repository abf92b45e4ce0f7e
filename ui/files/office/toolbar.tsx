import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";

/** A bar of small controls that wraps in a narrow pane. */
export function Toolbar({ children }: { children: ReactNode }) {
  return (
    <div className="flex min-h-bar shrink-0 flex-wrap items-center gap-0.5 border-b px-2 py-1">
      {children}
    </div>
  );
}

export const ToolbarRule = () => <span className="mx-1 h-box border-l" />;

interface SaveControlsProps {
  fileLabel: string;
  isDirty: boolean;
  isSaving: boolean;
  onSave: () => void;
}

export function SaveControls({ fileLabel, isDirty, isSaving, onSave }: SaveControlsProps) {
  return (
    <div className="flex min-w-0 flex-1 basis-thumb-lg items-center justify-end gap-2 pl-2">
      <span className="truncate font-mono text-micro text-3">{fileLabel}</span>
      {isDirty && <span className="text-accent">•</span>}
      <Button size="sm" variant="ink" busy={isSaving} disabled={!isDirty} onClick={onSave}>
        Save
      </Button>
    </div>
  );
}
