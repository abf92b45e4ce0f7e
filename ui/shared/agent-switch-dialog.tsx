/*
 * A confirmation dialog that sets the caller's `explanation` into a fixed message. It holds no
 * state: the caller opens and closes it through `isOpen`, and either answer does no more than call
 * back.
 */
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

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
  const { t } = useTranslator("home");
  return (
    <ConfirmDialog
      isOpen={isOpen}
      title={t("shared.switchToAgentMode")}
      message={t("shared.continueWillSendThisRequest", { explanation })}
      confirmText={t("shared.continueInAgentMode")}
      confirmVariant="ink"
      onCancel={onCancel}
      onConfirm={onConfirm}
    />
  );
}
