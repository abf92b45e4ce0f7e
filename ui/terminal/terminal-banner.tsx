/*
 * Shows a bar above the terminal with the shell's folder and a button at either end, both of which
 * call `onExit`.
 */
import { SquareTerminal, X } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * `cwd` is missing until there is a session. A long path is cut off, so the title holds it in
 * full.
 */
export function TerminalBanner({ cwd, onExit }: { cwd?: string; onExit: () => void }) {
  const { t } = useTranslator("chat");
  return (
    <div className="flex h-bar shrink-0 items-center gap-2 border-b bg-sunken px-2">
      <IconButton label={t("terminal.context.exit")} onClick={onExit}>
        <X />
      </IconButton>
      <span className="font-medium">{t("terminal.bannerMode")}</span>
      <span title={cwd} className="min-w-0 flex-1 truncate font-mono text-micro text-3">
        {cwd}
      </span>
      <IconButton label={t("terminal.toggleAriaLabel")} onClick={onExit}>
        <SquareTerminal />
      </IconButton>
    </div>
  );
}
