import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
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
  const { t } = useTranslator("settings");
  if (!entry) return null;
  return (
    <ConfirmDialog
      isOpen
      title={t("plugins.runPluginOnComputer")}
      message={
        <>
          {richText(t("plugins.runsLocally", { name: entry.name }), {
            strong: <strong />,
          })}
        </>
      }
      confirmText={t("plugins.addPlugin2")}
      confirmVariant="ink"
      onConfirm={onConfirm}
      onCancel={onCancel}
    >
      <div className="mb-1 text-small text-2">{t("plugins.thisWillRun")}</div>
      {/* It wraps, so that nothing of what the user agrees to is out of sight. */}
      <pre className="rounded-2 border bg-sunken p-2 font-mono text-small wrap-anywhere whitespace-pre-wrap">
        {commandLineOf(entry)}
      </pre>
    </ConfirmDialog>
  );
}
