/*
 * Draws one console entry with its time, badges and cleaned message, and offers to unfold a long
 * message or to put the entry into the chat draft. Whether it is unfolded is decided by the
 * parent, which gets the entry back on a click, so the row keeps no state of its own.
 */
import { useSetAtom } from "jotai";
import { ChevronDown, ChevronUp, CircleX, MessageSquarePlus, TriangleAlert } from "lucide-react";
import { memo } from "react";
import { quoteOutsideText } from "#bridge/shared/outside-text.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import { chatInputValueAtom } from "#ui/base/state/chats.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { formatConsoleTime, plainLogText } from "./log-text.ts";

/**
 * Counted in the cleaned message: 300 characters are shown whole, 301 are cut and get the button.
 */
const collapsedLength = 300;

/**
 * Keyed by the entry's level. An info entry has no icon, but its box is still drawn, so the times
 * stay in one column.
 */
const looks = {
  error: { ground: "bg-danger-wash", icon: <CircleX className="text-danger" /> },
  warn: { ground: "bg-warn-wash", icon: <TriangleAlert className="text-warn" /> },
  info: { ground: "", icon: null },
};

interface ConsoleEntryRowProps {
  entry: ConsoleEntry;
  showsType: boolean;
  isExpanded: boolean;
  /**
   * Takes the entry, so that one function can serve all rows. A new closure for each row would
   * defeat the memo below.
   */
  onToggleExpand(entry: ConsoleEntry): void;
}

/**
 * With memo, a row is drawn again for its parent only if a prop has changed, so new entries leave
 * the existing rows alone. This relies on entries keeping their identity and not being changed in
 * place.
 */
export const ConsoleEntryRow = memo(function ConsoleEntryRow({
  entry,
  showsType,
  isExpanded,
  onToggleExpand,
}: ConsoleEntryRowProps) {
  const { t, format } = useTranslator("home");
  const setDraft = useSetAtom(chatInputValueAtom);
  const { level, sourceName, timestamp, type } = entry;
  // Cleaned before it is measured, so colour codes do not count towards the length, and the chat
  // gets the same readable text.
  const message = plainLogText(entry.message);
  const isLong = message.length > collapsedLength;
  const time = formatConsoleTime(timestamp);
  const sendToChat = () => {
    // Gives, for example, "[14:03:27] ERROR [api]: Failed to fetch". The message goes in whole,
    // even while the row shows it cut.
    const line = `[${time}] ${level.toUpperCase()} ${sourceName ? `[${sourceName}]` : ""}: ${message}`;
    // The user types on below the quote: behind its last line, the words would belong to it.
    setDraft((draft) => `${(draft + quoteOutsideText(line)).trimStart()}\n`);
  };

  return (
    <div
      data-testid="console-entry"
      className={cn(
        "group relative flex flex-wrap items-start gap-x-2 py-1 pr-8 pl-3 font-mono text-code icon-14 hover:tint-hover",
        looks[level].ground,
      )}
    >
      <span className="flex h-mark w-box shrink-0 items-center">{looks[level].icon}</span>
      <time title={format.date(timestamp)} className="shrink-0 text-3">
        {time}
      </time>
      {sourceName && <Badge className="max-w-xs truncate">{sourceName}</Badge>}
      {showsType && <Badge hue="purple">{t(`preview.console.types.${type}`)}</Badge>}
      <span className="min-w-0 grow basis-1/2 whitespace-pre-wrap wrap-anywhere">
        {isLong && !isExpanded ? truncateAtWord(message, collapsedLength) : message}
        {isLong && (
          <button
            type="button"
            onClick={() => onToggleExpand(entry)}
            className="ml-2 inline-flex items-center gap-0.5 font-sans font-medium text-2 icon-12 hover:text-1"
          >
            {isExpanded ? t("common:showLess") : t("common:showMore")}
            {isExpanded ? <ChevronUp /> : <ChevronDown />}
          </button>
        )}
      </span>
      <IconButton
        size="sm"
        label={t("preview.sendToChat")}
        data-testid="send-to-chat"
        onClick={sendToChat}
        className="absolute top-px right-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      >
        <MessageSquarePlus />
      </IconButton>
    </div>
  );
});
