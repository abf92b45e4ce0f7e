import { ArrowRight, TriangleAlert } from "lucide-react";
import { useTransition } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useSummarizeToNewChat } from "#ui/shared/chat-actions/use-summarize-to-new-chat.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useTokenCount } from "./use-token-count.ts";

const longContextTokens = 200_000;
const lowRoomTokens = 40_000;

/** Null while the context gives no cause for a warning. */
export function contextWarning(totalTokens: number | null, contextWindow: number) {
  if (!totalTokens || !contextWindow) return null;
  if (contextWindow - totalTokens <= lowRoomTokens) return "running-out";
  return totalTokens > longContextTokens ? "long" : null;
}

/** Warns of a large context, and offers to go on from a summary in a new chat. */
export function ContextLimitBanner({ chatId }: { chatId: number }) {
  const { t } = useTranslator("chat");
  const { result } = useTokenCount(chatId);
  const { handleSummarize } = useSummarizeToNewChat();
  const [isSummarizing, startSummarizing] = useTransition();
  const warning = result && contextWarning(result.actualMaxTokens, result.contextWindow);
  if (!warning) return null;
  return (
    <div
      data-testid="context-limit-banner"
      className="mx-2 flex items-center gap-2 rounded-t-2 border border-b-0 border-warn-line bg-warn-wash py-0.5 pr-0.5 pl-2 text-small icon-14"
    >
      <TriangleAlert className="text-warn" />
      <span className="min-w-0 flex-1 truncate">
        {warning === "long" ? "Long chat context costs extra" : t("contextLimitWarning")}
      </span>
      <Tooltip side="top" text={t("summarizeToNewChat")}>
        <Button
          size="sm"
          variant="ghost"
          busy={isSummarizing}
          onClick={() => startSummarizing(handleSummarize)}
        >
          Summarize <ArrowRight />
        </Button>
      </Tooltip>
    </div>
  );
}
