import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { CLOUD_PROVIDERS } from "#host/models/catalog/built-in-providers.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";

/** Whoever lets only his own machine or server read a chat has let no other provider read its files. */
export function routerModelOf({
  settings: { routerModel },
  selectedModel: { provider },
}: TurnToolContext): ModelSelection | undefined {
  const isInCloud = CLOUD_PROVIDERS.some(({ id }) => id === provider);
  return isInCloud || routerModel?.provider === provider ? routerModel : undefined;
}
