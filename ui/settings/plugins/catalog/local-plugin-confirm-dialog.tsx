/*
 * Asks for confirmation before a catalog entry may run a program on this computer. The parent
 * opens it by passing an entry and closes it by passing null. The command is shown in full, and
 * the confirm button stays disabled until `WholeText` reports it as read.
 */
import { useState } from "react";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { programLines } from "#ui/shared/user-input/consent-preview.ts";
import { WholeText } from "#ui/shared/user-input/whole-text.tsx";
import type { StdioEntry } from "./entries.ts";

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
  // Remembers which entry was read, not just that one was. The comparison is by identity, so
  // reading one program doesn't unlock the button for another.
  const [readEntry, setReadEntry] = useState<StdioEntry | null>(null);
  // Has to stay below the hooks, which React must call in the same order whether or not there is
  // an entry.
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
      confirmDisabled={readEntry !== entry}
      onConfirm={onConfirm}
      onCancel={onCancel}
    >
      <div className="mb-1 text-small text-2">{t("plugins.thisWillRun")}</div>
      <WholeText key={entry.slug} text={programOf(entry)} onRead={() => setReadEntry(entry)} />
    </ConfirmDialog>
  );
}

/**
 * Puts one line per environment variable before the command and its arguments, because variables
 * can change what a program does. With `env` holding `MODE`, the text begins with "MODE=" and its
 * value; without `env` it is the program alone.
 */
function programOf({ env = {}, command, args }: StdioEntry): string {
  const variables = Object.entries(env).map(([name, value]) => `${name}=${programLines([value])}`);
  return [...variables, programLines([command, ...args])].join("\n");
}
