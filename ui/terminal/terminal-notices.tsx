/*
 * Two views for a terminal that has no running shell: a centred card for when there is nothing to
 * connect to, and a bar that reports how a shell ended. Neither holds state or talks to a shell.
 * They turn clicks into the callbacks they are given, so the caller decides what leaving or
 * restarting means.
 */
import { SquareTerminal } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface TerminalCardProps {
  title: string;
  description: string;
  /**
   * Without it the card shows neither the path nor the button that reveals it, and going back to
   * the chat is the one action left.
   */
  folder?: string;
  onExit: () => void;
}

/** Says why there is no shell. */
export function TerminalCard({ title, description, folder, onExit }: TerminalCardProps) {
  const { t } = useTranslator("chat");
  // The click handler does not wait for the call, so the catch is what turns a failure into a
  // toast instead of an unhandled rejection.
  const reveal = (path: string) => void ipcClient.system.showItemInFolder(path).catch(showError);
  return (
    <EmptyState
      className="m-auto wrap-anywhere"
      icon={<SquareTerminal />}
      title={title}
      action={
        <div className="flex gap-2">
          {folder && (
            <Button size="sm" onClick={() => reveal(folder)}>
              {t("terminal.revealFolder")}
            </Button>
          )}
          <Button size="sm" onClick={onExit}>
            {t("terminal.backToChat")}
          </Button>
        </div>
      }
    >
      {description}
      {folder && <code className="mt-2 block rounded-2 bg-sunken px-2 py-1">{folder}</code>}
    </EmptyState>
  );
}

interface ExitBarProps {
  /**
   * Null stands for an end whose code is not known. The bar compares with null and not by
   * truthiness, so a code of 0 is still reported as a code.
   */
  exitCode: number | null;
  onRestart: () => void;
  onExit: () => void;
}

export function ExitBar({ exitCode, onRestart, onExit }: ExitBarProps) {
  const { t } = useTranslator("chat");
  return (
    <div className="flex min-h-bar shrink-0 items-center gap-2 border-t bg-sunken py-1 pr-2 pl-3">
      <span role="status" className="min-w-0 flex-1 text-small text-2">
        {exitCode === null
          ? t("terminal.exitedUnknown")
          : t("terminal.exitedWithCode", { code: exitCode })}
      </span>
      <Button size="sm" onClick={onRestart}>
        {t("terminal.restartShell")}
      </Button>
      <Button size="sm" variant="ghost" onClick={onExit}>
        {t("terminal.backToChat")}
      </Button>
    </div>
  );
}
