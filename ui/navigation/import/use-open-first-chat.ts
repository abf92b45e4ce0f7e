import { useQueryClient } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { useStore } from "jotai";
import { isOwnProvider } from "#bridge/shared/models/providers.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { everyChatList } from "#ui/base/data/chat-cache.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";

// Not translated: the model reads it.
const aiRulesGenerationPrompt =
  "Generate an AI_RULES.md file for this app. Describe the tech stack in 5-10 bullet points and describe clear rules about what libraries to use for what.";

interface ImportedApp {
  appId: number;
  name: string;
  chatId: number;
  hasAiRules: boolean;
}

/**
 * Returns a function to call when an import begins. What that returns opens the app's chat, and has it
 * write the rules if there are none.
 */
export function useOpenFirstChat() {
  const { t } = useTranslator("home");
  const router = useRouter();
  const queryClient = useQueryClient();
  const { selectChatFrom } = useSelectChat();
  const chatStreams = useChatStreamManager();
  const store = useStore();
  return () => {
    const { href } = router.state.location;
    const ownModel = findOwnModel(store.get(selectedChatIdAtom));
    return async ({ appId, name, chatId, hasAiRules }: ImportedApp) => {
      selectChatFrom(href, { chatId, appId });
      if (hasAiRules) return;
      // By this prompt, the first chats of all imported apps would have one title.
      const title = t("navigation.import.rulesOf", { name });
      const modelSelection = await ownModel;
      await ipcClient.chat.updateChat({ chatId, title, modelSelection }).catch(console.error);
      void queryClient.invalidateQueries(everyChatList);
      chatStreams.submit({ chatId, prompt: aiRulesGenerationPrompt });
    };
  };
}

/** The rules are written at once, by a model that reads the whole code. The default one could be in the cloud. */
async function findOwnModel(besideChatId: number | null) {
  if (besideChatId === null) return undefined;
  const beside = await ipcClient.chat.getChatEnd(besideChatId).catch(() => null);
  const model = beside?.chat.modelSelection;
  return model && isOwnProvider(model.provider) ? model : undefined;
}
