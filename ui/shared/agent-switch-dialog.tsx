import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";

/** For a request that the chat's own mode can't carry out. */
export function AgentSwitchDialog({
  isOpen,
  explanation,
  onCancel,
  onConfirm,
}: {
  isOpen: boolean;
  explanation: string;
  onCancel(): void;
  onConfirm(): void;
}) {
  return (
    <ConfirmDialog
      isOpen={isOpen}
      title="Switch to Agent mode?"
      message={`${explanation} Continue will send this request in Agent mode.`}
      confirmText="Continue in Agent mode"
      confirmVariant="ink"
      onCancel={onCancel}
      onConfirm={onConfirm}
    />
  );
}
