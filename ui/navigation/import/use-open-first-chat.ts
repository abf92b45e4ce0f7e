import { useChatStreamManager } from "#ui/machines/chat-stream/provider.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";

// Not translated: the model reads it.
const aiRulesGenerationPrompt =
  "Generate an AI_RULES.md file for this app. Describe the tech stack in 5-10 bullet points and describe clear rules about what libraries to use for what.";

/** Returns a function that opens an imported app's chat, and has it write the rules if there are none. */
export function useOpenFirstChat() {
  const { selectChat } = useSelectChat();
  const chatStreams = useChatStreamManager();
  return ({
    appId,
    chatId,
    hasAiRules,
  }: {
    appId: number;
    chatId: number;
    hasAiRules: boolean;
  }) => {
    selectChat({ chatId, appId });
    if (!hasAiRules) chatStreams.submit({ chatId, prompt: aiRulesGenerationPrompt });
  };
}
