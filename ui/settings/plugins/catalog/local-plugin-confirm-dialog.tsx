import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { commandLineOf, type StdioEntry } from "./entries.ts";

interface LocalPluginConfirmDialogProps {
  entry: StdioEntry | null;
  onConfirm: () => void;
  onCancel: () => void;
}

export function LocalPluginConfirmDialog({
  entry,
  onConfirm,
  onCancel,
}: LocalPluginConfirmDialogProps) {
  if (!entry) return null;
  return (
    <ConfirmDialog
      isOpen
      title="Run this plugin on your computer?"
      message={
        <>
          <strong>{entry.name}</strong> runs locally by downloading and executing an npm package on
          your computer, with the same access as any program you run. Morvint Studio curates this
          catalog, but the package is maintained by a third party and runs without a sandbox.
        </>
      }
      confirmText="Add plugin"
      confirmVariant="ink"
      onConfirm={onConfirm}
      onCancel={onCancel}
    >
      <div className="mb-1 text-small text-2">This will run:</div>
      {/* It wraps, so that nothing of what the user agrees to is out of sight. */}
      <pre className="rounded-2 border bg-sunken p-2 font-mono text-small wrap-anywhere whitespace-pre-wrap">
        {commandLineOf(entry)}
      </pre>
    </ConfirmDialog>
  );
}
