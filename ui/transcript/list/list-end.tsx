import { Status } from "#ui/kit/status.tsx";
import {
  AiProviderSetupPanel,
  OpenRouterSetupButton,
} from "#ui/shared/first-prompt/setup-panel.tsx";
import { useUserInputRequests } from "#ui/shared/user-input/use-user-input.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import type { ReactNode } from "react";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Leads to a model provider when the chat has none that could answer; otherwise its children. */
export function SetupBanner({ chatId, children }: { chatId: number | null; children?: ReactNode }) {
  const { selectedModel: model } = useChatModeSelection(chatId);
  const { isProviderSetup, isAnyProviderSetup, data } = useLanguageModelProviders();
  // The panel would ask again for a list that could not be loaded, and so come and go for ever.
  if (!data || !model) return children;
  if (model.provider === "auto" && model.name === "free" && !isProviderSetup("openrouter"))
    return <OpenRouterSetupButton className="w-full" />;
  return isAnyProviderSetup() ? children : <AiProviderSetupPanel />;
}

/** Shows for the moment in which the window remembers a questionnaire as answered. */
export function AnswersSubmitted({ chatId }: { chatId: number | null }) {
  const { t } = useTranslator("chat");
  const wasSubmitted = [...useUserInputRequests().values()].some(
    (entry) =>
      entry.status === "settled" &&
      entry.questionnaireSubmitted &&
      entry.descriptor?.kind === "questionnaire" &&
      entry.descriptor.chatId === chatId,
  );
  return wasSubmitted && <Status variant="ok">{t("transcript.list.answersSubmitted")}</Status>;
}
