/*
 * Offers `ask`, which sends a composed prompt to the selected chat, and a `dialog` that the caller
 * has to render. In agent mode `ask` sends at once; in another mode it stores the compose
 * function, and the dialog sends or drops it. Without a chat it only shows a notice, and nothing
 * is composed.
 */
import { useAtomValue } from "jotai";
import { useState } from "react";
import type { ChatSubmitRequest } from "#ui/shared/chat-stream/chat-stream.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { AgentSwitchDialog } from "#ui/shared/agent-switch-dialog.tsx";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The keys are the values that `useAgentRequest` accepts. Each entry holds the text of the dialog,
 * the notice for a missing chat and the notice after sending.
 */
const actions = {
  generate: {
    explanation: phrase("home:tests.generatingEndEndTest"),
    withoutChat: phrase("home:tests.openChatGenerateTest"),
    sent: phrase("home:tests.sentChatGeneratingTest"),
  },
  fix: {
    explanation: phrase("home:tests.fixingFailingTestRuns"),
    withoutChat: phrase("home:tests.openChatAskAi"),
    sent: phrase("home:tests.sentChatAskingAi"),
  },
  assertions: {
    explanation: phrase("home:tests.generatingTestProposalRuns"),
    withoutChat: phrase("home:tests.openChatGenerateTestFrom"),
    sent: phrase("home:tests.sentChatAskingAiAssertions"),
  },
};

type AgentPrompt = Pick<ChatSubmitRequest, "prompt" | "attachments" | "onSettled">;
/** Called once the prompt is sure to be sent; nothing is sent when it returns nothing. */
type Compose = () => Promise<AgentPrompt> | AgentPrompt | undefined;

/**
 * Sends a prompt into the selected chat in Agent mode, which alone has the test tools. When the chat
 * is in another mode, `dialog` asks first.
 */
export function useAgentRequest(action: keyof typeof actions) {
  const { t } = useTranslator();
  const chatId = useAtomValue(selectedChatIdAtom);
  const { effectiveMode } = useChatModeSelection(chatId);
  const { streamMessage, isStreaming } = useChatStream();
  // The function is wrapped in an object because a state setter would call a bare function as an
  // updater instead of storing it.
  const [waiting, setWaiting] = useState<{ compose: Compose } | null>(null);
  const { explanation, withoutChat, sent } = actions[action];

  // `chatId` is the one of the render that made this function, so selecting another chat while
  // `compose` is pending does not redirect the prompt.
  async function send(compose: Compose): Promise<void> {
    const request = await compose();
    if (!request) return;
    // The mode goes along with each request, because after the dialog the chat itself may still be
    // in another one.
    streamMessage({ ...request, chatId, requestedChatMode: "local-agent" });
    showInfo(sent);
  }

  // `compose` is not called here, so work it does, such as gathering attachments, is not spent on
  // a request that is cancelled or has no chat.
  function ask(compose: Compose): void {
    if (chatId === null) showInfo(withoutChat);
    else if (effectiveMode === "local-agent") void send(compose);
    else setWaiting({ compose });
  }

  const dialog = (
    <AgentSwitchDialog
      isOpen={waiting !== null}
      explanation={t(explanation)}
      onCancel={() => setWaiting(null)}
      onConfirm={() => {
        // `waiting` is the value of this render, so emptying the state afterwards does not affect
        // the send.
        if (waiting) void send(waiting.compose);
        setWaiting(null);
      }}
    />
  );
  return { ask, dialog, isStreaming };
}
