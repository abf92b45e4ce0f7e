/*
 * Turns the user's selection into a client for the gateway. A named model gets one route, chosen
 * by its provider and the chat mode; auto in agent mode gets a list of models behind one
 * `FallbackLanguageModel`.
 */
import type { LanguageModelV4 } from "@ai-sdk/provider";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { AUTO_AGENT_ALIAS_IDS } from "../catalog/aliases.ts";
import { resolveModelAlias } from "../catalog/catalog.ts";
import { findProvider } from "../catalog/lists.ts";
import { FallbackLanguageModel } from "../clients/fallback-model.ts";
import type { ModelClient } from "../clients/types.ts";
import type { EngineProvider } from "./engine-provider.ts";

/** Chooses the protocol in which a selection is sent to the gateway. */
export async function selectEngineModel({
  model,
  settings,
  provider,
  modelId,
}: {
  model: ModelSelection;
  settings: Pick<UserSettings, "selectedChatMode">;
  provider: EngineProvider;
  /** The model's name at the gateway. */
  modelId: string;
}): Promise<ModelClient> {
  const isAgent = settings.selectedChatMode === "local-agent";
  const modelOf = (providerId: string, id: string): LanguageModelV4 => {
    if (providerId === "anthropic") return provider.anthropic(id, { providerId });
    // Has to agree with `gatewayReasoningOptions`, which writes the fields of the Responses
    // protocol under the same condition.
    if (providerId === "openai" && isAgent) return provider.responses(id, { providerId });
    return provider.chatModel(id, { providerId });
  };

  // Outside agent mode auto is sent by chat completions like any named model, and gets no
  // reasoning fields, as "auto" matches no case there.
  if (!isAgent || model.provider !== "auto" || model.name !== "auto") {
    return { model: modelOf(model.provider, modelId), builtinProviderId: model.provider };
  }

  const models: LanguageModelV4[] = [];
  // `Promise.all` keeps the order of the ids, so the models are listed in that order too.
  for (const alias of await Promise.all(AUTO_AGENT_ALIAS_IDS.map(resolveModelAlias))) {
    // Aliases that do not resolve are passed over, and so are free variants.
    if (!alias || alias.apiName.endsWith(":free")) continue;
    const prefix = (await findProvider(alias.providerId))?.gatewayPrefix ?? "";
    models.push(modelOf(alias.providerId, prefix + alias.apiName));
  }
  if (models.length === 0) {
    throw new VelkrinStudioError(
      "No auto-mode models could be resolved from the catalog",
      ErrorKind.External,
    );
  }
  // One id has to stand for the whole mixture, though each model keeps the reasoning fields of its
  // own provider.
  return { model: new FallbackLanguageModel({ models }), builtinProviderId: "openai" };
}
