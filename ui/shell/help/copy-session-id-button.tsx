/*
 * Shows a small icon button that copies the given text through useCopy, and swaps its copy icon
 * for a check while copied is true.
 */
import { Check, Copy } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

export function CopySessionIdButton({ text }: { text: string }) {
  const { t } = useTranslator("home");
  const { copied, copy } = useCopy();
  return (
    <IconButton size="sm" label={t("shell.help.copySessionId")} onClick={() => copy(text)}>
      {copied ? <Check className="text-ok" /> : <Copy />}
    </IconButton>
  );
}
