import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { isCloudProvider } from "#host/models/catalog/built-in-providers.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";

/** Whoever lets only his own machine or server read a chat has let no other provider read its files. */
export function routerModelOf({
  settings: { routerModel },
  selectedModel: { provider },
}: TurnToolContext): ModelSelection | undefined {
  return isCloudProvider(provider) || routerModel?.provider === provider ? routerModel : undefined;
}
