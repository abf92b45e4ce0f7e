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
/** The room below which a context is running out, but never more than this share of its window. */
const lowRoomTokens = 40_000;
const lowRoomShare = 0.35;

/** Null while the context gives no cause for a warning. */
export function contextWarning(totalTokens: number | null, contextWindow: number) {
  if (!totalTokens || !contextWindow) return null;
  const lowRoom = Math.min(lowRoomTokens, contextWindow * lowRoomShare);
  if (contextWindow - totalTokens <= lowRoom) return "running-out";
  return totalTokens > longContextTokens ? "long" : null;
}

/** Warns of a large context, and offers what makes it smaller. */
export function ContextLimitBanner({ chatId }: { chatId: number }) {
  const appId = useAtomValue(selectedAppIdAtom);
  const { result } = useTokenCount(chatId);
  const { effectiveMode } = useChatModeSelection(chatId);
  const [isChoosing, setChoosing] = useState(false);
  if (!result) return null;
  const { codebaseTokens, contextWindow, actualMaxTokens } = result;
  // A large codebase would fill a new chat as well, and a summary leaves it as it is.
  const isCodeLarge = effectiveMode === "build" && codebaseTokens > contextWindow / 2;
  const warning = contextWarning(actualMaxTokens, contextWindow);
  return (
    <>
      {isCodeLarge ? (
        <LargeCodebaseBanner
          chatId={chatId}
          tokens={codebaseTokens}
          onChoose={() => setChoosing(true)}
        />
      ) : (
        warning && <LongChatBanner warning={warning} />
      )}
      {/* The dialog stays open when the first chosen files end the warning. */}
      {appId !== null && (isCodeLarge || isChoosing) && (
        <CodebaseContextDialog appId={appId} open={isChoosing} onOpenChange={setChoosing} />
      )}
    </>
  );
}

function LargeCodebaseBanner({
  chatId,
  tokens,
  onChoose,
}: {
  chatId: number;
  tokens: number;
  onChoose(): void;
}) {
  const { t } = useTranslator("chat");
  const { setChatMode } = useChatModeSelection(chatId);
  return (
    <Banner text={t("composer.tokens.eachMessageSendsAll", { size: Math.round(tokens / 1000) })}>
      <Button size="sm" variant="ghost" onClick={onChoose}>
        {t("composer.tokens.chooseFiles")}
      </Button>
      <Button size="sm" variant="ghost" onClick={() => void setChatMode("local-agent")}>
        {t("composer.tokens.useAgentMode")}
      </Button>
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
      {/* Where the text would have too little room, the buttons go below it. */}
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2">
        <span className="min-w-0 grow basis-2/5">{text}</span>
        {children}
      </div>
    </div>
  );
}

/** Offers to go on from a summary in a new chat. */
function LongChatBanner({ warning }: { warning: "running-out" | "long" }) {
  const { t } = useTranslator("chat");
  const { handleSummarize } = useSummarizeToNewChat();
  const [isSummarizing, startSummarizing] = useTransition();
  return (
    <Banner
      text={
        warning === "long" ? t("composer.tokens.longChatContextCosts") : t("contextLimitWarning")
      }
    >
      <Tooltip side="top" text={t("summarizeToNewChat")}>
        <Button
          size="sm"
          variant="ghost"
          busy={isSummarizing}
          onClick={() => startSummarizing(handleSummarize)}
        >
          {t("composer.tokens.summarize")} <ArrowRight />
        </Button>
      </Tooltip>
    </Banner>
  );
}
