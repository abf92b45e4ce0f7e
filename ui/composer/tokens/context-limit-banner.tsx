import { ArrowRight, TriangleAlert } from "lucide-react";
import { useAtomValue } from "jotai";
import { type ReactNode, useState, useTransition } from "react";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { Button } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useSummarizeToNewChat } from "#ui/shared/chat-actions/use-summarize-to-new-chat.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CodebaseContextDialog } from "../context/codebase-context-dialog.tsx";
import { useTokenCount } from "./use-token-count.ts";

const longContextTokens = 200_000;
const lowRoomTokens = 40_000;

/** Null while the context gives no cause for a warning. */
export function contextWarning(totalTokens: number | null, contextWindow: number) {
  if (!totalTokens || !contextWindow) return null;
  if (contextWindow - totalTokens <= lowRoomTokens) return "running-out";
  return totalTokens > longContextTokens ? "long" : null;
}

/** Warns of a large context, and offers what makes it smaller. */
export function ContextLimitBanner({ chatId }: { chatId: number }) {
  const { result } = useTokenCount(chatId);
  const { effectiveMode } = useChatModeSelection(chatId);
  if (!result) return null;
  const { codebaseTokens, contextWindow, actualMaxTokens } = result;
  // Neither a summary nor a new chat would help.
  if (effectiveMode === "build" && codebaseTokens > contextWindow / 2)
    return <LargeCodebaseBanner chatId={chatId} tokens={codebaseTokens} />;
  const warning = contextWarning(actualMaxTokens, contextWindow);
  return warning && <LongChatBanner warning={warning} />;
}

function LargeCodebaseBanner({ chatId, tokens }: { chatId: number; tokens: number }) {
  const appId = useAtomValue(selectedAppIdAtom);
  const { setChatMode } = useChatModeSelection(chatId);
  const [isChoosing, setChoosing] = useState(false);
  return (
    <Banner text={`Each message sends all code: ${Math.round(tokens / 1000)}K tokens`}>
      <Button size="sm" variant="ghost" onClick={() => setChoosing(true)}>
        Choose files
      </Button>
      <Button size="sm" variant="ghost" onClick={() => void setChatMode("local-agent")}>
        Use Agent mode
      </Button>
      {appId !== null && (
        <CodebaseContextDialog appId={appId} open={isChoosing} onOpenChange={setChoosing} />
      )}
    </Banner>
  );
}

function Banner({ text, children }: { text: string; children: ReactNode }) {
  return (
    <div
      data-testid="context-limit-banner"
      className="mx-2 flex items-center gap-2 rounded-t-2 border border-b-0 border-warn-line bg-warn-wash py-0.5 pr-0.5 pl-2 text-small icon-14"
    >
      <TriangleAlert className="text-warn" />
      <span className="min-w-0 flex-1">{text}</span>
      {children}
    </div>
  );
}

/** Offers to go on from a summary in a new chat. */
function LongChatBanner({ warning }: { warning: "running-out" | "long" }) {
  const { t } = useTranslator("chat");
  const { handleSummarize } = useSummarizeToNewChat();
  const [isSummarizing, startSummarizing] = useTransition();
  return (
    <Banner text={warning === "long" ? "Long chat context costs extra" : t("contextLimitWarning")}>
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
    </Banner>
  );
}
