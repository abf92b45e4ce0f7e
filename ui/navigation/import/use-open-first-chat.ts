import { useRouter } from "@tanstack/react-router";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";

// Not translated: the model reads it.
const aiRulesGenerationPrompt =
  "Generate an AI_RULES.md file for this app. Describe the tech stack in 5-10 bullet points and describe clear rules about what libraries to use for what.";

interface ImportedApp {
  appId: number;
  chatId: number;
  hasAiRules: boolean;
}

/**
 * Returns a function to call when an import begins. What that returns opens the app's chat, and has it
 * write the rules if there are none.
 */
export function useOpenFirstChat() {
  const router = useRouter();
  const { selectChatFrom } = useSelectChat();
  const chatStreams = useChatStreamManager();
  return () => {
    const { href } = router.state.location;
    return ({ appId, chatId, hasAiRules }: ImportedApp) => {
      selectChatFrom(href, { chatId, appId });
      if (!hasAiRules) chatStreams.submit({ chatId, prompt: aiRulesGenerationPrompt });
    };
  };
}
