/*
 * A bar that works as the switch of the console and, while that is closed, previews the latest
 * entry worth telling. The parent holds the open state; the bar only reports the press.
 */
import { useAtomValue } from "jotai";
import { ChevronDown, ChevronUp, Logs } from "lucide-react";
import { cn } from "#ui/kit/cn.ts";
import { usePreviewConsoleEntries } from "#ui/shared/app-run/state-hooks.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { findLatestNews } from "../errors/startup-log.ts";
import { plainLogText } from "./log-text.ts";

interface SystemMessagesBarProps {
  isOpen: boolean;
  /**
   * React focuses the button when it mounts, so a later change of this to true does not move the
   * focus.
   */
  autoFocus: boolean;
  onToggle(): void;
}

/** Opens and closes the console; while closed it shows the newest message. */
export function SystemMessagesBar({ isOpen, autoFocus, onToggle }: SystemMessagesBarProps) {
  const { t } = useTranslator("home");
  // There may be no such entry; then the bar shows its title alone.
  const latest = findLatestNews(usePreviewConsoleEntries(useAtomValue(previewedAppIdAtom)));
  // The message is cut to 500 characters before it is cleaned, so one of 100,000 costs no more
  // than a short one; the style then truncates it to one line.
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      autoFocus={autoFocus}
      onClick={onToggle}
      className={cn(
        "flex w-full shrink-0 items-center gap-2 px-3 text-left text-2 -outline-offset-2 transition-colors hover:bg-hover",
        isOpen ? "h-bar border-b" : "h-tall border-t",
      )}
    >
      <Logs />
      <span className="min-w-0 flex-1">
        <span className="block text-small font-medium text-1">{t("preview.systemMessages")}</span>
        {!isOpen && latest && (
          <span className="block max-w-lg truncate font-mono text-micro text-3">
            {plainLogText(latest.message.slice(0, 500))}
          </span>
        )}
      </span>
      {isOpen ? <ChevronDown /> : <ChevronUp />}
    </button>
  );
}
