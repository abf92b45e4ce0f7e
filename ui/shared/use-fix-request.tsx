import { useAtomValue } from "jotai";
import { useState } from "react";
import { quoteOutsideText } from "#bridge/shared/outside-text.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useChatStream } from "./chat-stream/use-chat-stream.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AgentSwitchDialog } from "./agent-switch-dialog.tsx";

interface FixRequest {
  prompt: string;
  /** What the app, a server or a file has written; the prompt quotes it. */
  log: string;
  onSent?(): void;
  /** Called when the turn has ended. */
  onSettled?(): void;
}

/**
 * Asks the selected chat to change the app; without one it does nothing. A chat that only
 * answers or plans can't change anything, so `dialog` first offers Agent mode.
 */
export function useFixRequest() {
  const { t } = useTranslator("home");
  const chatId = useAtomValue(selectedChatIdAtom);
  const { effectiveMode } = useChatModeSelection(chatId);
  const { streamMessage, isStreaming } = useChatStream();
  const [waiting, setWaiting] = useState<FixRequest | null>(null);

  function send({ prompt, log, onSent, onSettled }: FixRequest, requestedChatMode?: "local-agent") {
    onSent?.();
    streamMessage({
      prompt: prompt + quoteOutsideText(log),
      chatId,
      requestedChatMode,
      onSettled,
    });
  }

  const ask = (request: FixRequest) => {
    if (effectiveMode === "ask" || effectiveMode === "plan") setWaiting(request);
    else send(request);
  };
  const dialog = (
    <AgentSwitchDialog
      isOpen={waiting !== null}
      explanation={t("shared.chatChangesNoFiles")}
      onCancel={() => setWaiting(null)}
      onConfirm={() => {
        if (waiting) send(waiting, "local-agent");
        setWaiting(null);
      }}
    />
  );
  return { ask, dialog, canAsk: chatId !== null && !isStreaming, isStreaming };
}
