/*
 * A hook that hands prompts for test work to the selected chat and forces Agent mode on them.
 * `ask` either sends at once, shows a toast when no chat is selected, or parks the request until
 * the dialog is confirmed. The caller must render the returned `dialog`, otherwise a parked
 * request can never be sent.
 */
import { useAtomValue } from "jotai";
import { useState } from "react";
import type { ChatSubmitRequest } from "#ui/machines/chat-stream/chat-stream.ts";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { AgentSwitchDialog } from "#ui/shared/agent-switch-dialog.tsx";
import { showInfo } from "#ui/base/toasts/toasts.tsx";

/**
 * The keys double as the type of the hook's `action`. Each entry holds the dialog's text, the
 * toast for a missing chat and the toast after sending.
 */
const actions = {
  generate: {
    explanation:
      "Generating an end-to-end test runs in Agent mode, which can explore your app, write the test, run it, and fix failures.",
    withoutChat: "Open a chat to generate a test.",
    sent: "Sent to chat — generating a test…",
  },
  fix: {
    explanation:
      "Fixing a failing test runs in Agent mode, which can edit files and run your tests to verify the fix.",
    withoutChat: "Open a chat to ask the AI to fix this test.",
    sent: "Sent to chat — asking the AI to fix the test…",
  },
  assertions: {
    explanation:
      "Generating a test proposal runs in Agent mode, which names the test, describes your recorded steps and proposes checks you review before the test file is created.",
    withoutChat: "Open a chat to generate a test from the recording.",
    sent: "Sent to chat — asking the AI for assertions…",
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
  const chatId = useAtomValue(selectedChatIdAtom);
  const { effectiveMode } = useChatModeSelection(chatId);
  const { streamMessage, isStreaming } = useChatStream();
  // The function is wrapped in an object because a React state setter calls a bare function as an
  // updater, which would compose the prompt too early.
  const [waiting, setWaiting] = useState<{ compose: Compose } | null>(null);
  const { explanation, withoutChat, sent } = actions[action];

  async function send(compose: Compose): Promise<void> {
    const request = await compose();
    if (!request) return;
    // The chat and mode come after the spread, so they win over anything in the request. `chatId`
    // belongs to the render that made this closure, so selecting another chat while `compose` is
    // pending does not redirect the prompt.
    streamMessage({ ...request, chatId, requestedChatMode: "local-agent" });
    showInfo(sent);
  }

  function ask(compose: Compose): void {
    if (chatId === null) showInfo(withoutChat);
    else if (effectiveMode === "local-agent") void send(compose);
    else setWaiting({ compose });
  }

  const dialog = (
    <AgentSwitchDialog
      isOpen={waiting !== null}
      explanation={explanation}
      onCancel={() => setWaiting(null)}
      onConfirm={() => {
        if (waiting) void send(waiting.compose);
        setWaiting(null);
      }}
    />
  );
  return { ask, dialog, isStreaming };
}
