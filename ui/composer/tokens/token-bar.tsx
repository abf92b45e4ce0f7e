/*
 * Draws a meter of the context window that the next turn will use, with a breakdown in a popover
 * on hover. The counts come from useTokenCount, fed with the draft of the chat, so they follow the
 * typing once it pauses and keep the previous numbers while a new count runs. One table of
 * segments drives both the coloured bar and the list, so the two agree in order and colour.
 */
import { atom } from "jotai";
import { cn } from "#ui/kit/cn.ts";
import { Popover } from "#ui/kit/popover.tsx";
import { useDraftText } from "#ui/shared/drafts.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useTokenCount } from "./use-token-count.ts";

/**
 * TokenBar does not read it: showing or hiding is up to what renders the bar.
 */
export const showTokenBarAtom = atom(false);

/**
 * Each field has to be a number in the count result, and each label a translation key; the order
 * is that of the bar from left to right.
 */
const segments = [
  { field: "messageHistoryTokens", label: "messageHistory", color: "bg-seg-history" },
  { field: "codebaseTokens", label: "codebase", color: "bg-seg-codebase" },
  { field: "mentionedAppsTokens", label: "mentionedApps", color: "bg-seg-apps" },
  { field: "systemPromptTokens", label: "systemPrompt", color: "bg-seg-system" },
  { field: "inputTokens", label: "currentInput", color: "bg-seg-input" },
] as const;

/** How much of the context window the next turn will fill, and with what. */
export function TokenBar({ chatId }: { chatId: number }) {
  const { t, format } = useTranslator("chat");
  const { result, error } = useTokenCount(chatId, useDraftText(chatId));
  if (!result) return null;
  const { estimatedTotalTokens: total, contextWindow } = result;
  // 50,000 tokens in a window of 200,000 give 25. The value may exceed 100: 250,000 tokens give
  // 125, which the label caps at 100%, while the segments keep their widths and the
  // overflow-hidden bar cuts off the rest.
  const percentOf = (tokens: number) => (tokens / contextWindow) * 100;

  const meter = (
    <button
      type="button"
      className="block w-full cursor-default px-3 pt-1.5 pb-2.5 -outline-offset-2"
    >
      <span className="flex gap-3 text-micro whitespace-nowrap text-3">
        <span>
          {richText(t("composer.tokens.tokens", { total }), { total: <span className="text-1" /> })}
        </span>
        <span>{Math.round(Math.min(percentOf(total), 100))}%</span>
        <span className="ml-auto truncate">
          {t("composer.tokens.contextWindowK", { size: Math.round(contextWindow / 1000) })}
        </span>
      </span>
      <span className="mt-1 flex h-dot gap-px overflow-hidden rounded-full bg-select">
        {segments.map(
          ({ field, color }) =>
            result[field] > 0 && (
              <span
                key={field}
                className={cn("shrink-0", color)}
                style={{ width: `${percentOf(result[field])}%` }}
              />
            ),
        )}
      </span>
    </button>
  );

  return (
    <div data-testid="token-bar" className="border-t">
      <Popover
        openOnHover
        side="top"
        title={t("tokenUsageBreakdown")}
        trigger={meter}
        className="w-sm gap-2"
      >
        <dl className="grid grid-cols-[1fr_auto] gap-y-1 text-small [&>dd]:text-right [&>dd]:tabular-nums">
          {segments.map(({ field, label, color }) => [
            <dt key={label} className="flex items-center gap-2 text-2">
              <span className={cn("size-2 rounded-full", color)} />
              {t(label)}
            </dt>,
            <dd key={field}>{format.number(result[field])}</dd>,
          ])}
          <dt className="mt-1 border-t pt-2 font-medium">{t("total")}</dt>
          <dd className="mt-1 border-t pt-2 font-medium">{format.number(total)}</dd>
        </dl>
      </Popover>
      {error && <p className="px-3 pb-2 text-micro text-danger">{t("failedCountTokens")}</p>}
    </div>
  );
}
