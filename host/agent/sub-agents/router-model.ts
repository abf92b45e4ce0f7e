import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { mayReadWordsTo } from "#bridge/shared/models/providers.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";

/** Whoever lets only his own machine or server read a chat has let no other provider read its files. */
export function routerModelOf({
  settings: { routerModel },
  selectedModel,
}: TurnToolContext): ModelSelection | undefined {
  return mayReadWordsTo(selectedModel, routerModel) ? routerModel : undefined;
}
