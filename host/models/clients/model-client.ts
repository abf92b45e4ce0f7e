/*
 * Turns the user's model selection into a client ready for a chat turn. The selection is resolved
 * first; then the gateway is preferred where there is access to it, a named provider is called
 * directly, and the provider "auto" leads either to a list of free models or to the first provider
 * with a key. That last choice goes back through the same decision with a concrete model. All
 * paths meet again in `getModelClient`, which adds the common middleware once.
 */
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { autoFindsNoModel } from "#bridge/shared/models/turn-errors.ts";
import type {
  ModelSelection,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { engineUrlOverride } from "#host/core/service-addresses.ts";
import { findAutoAlias } from "../auto-candidates.ts";
import { FREE_OPENROUTER_MODELS, OPENROUTER_FREE_MODEL } from "../catalog/built-in-models.ts";
import { findProvider, requireProvider } from "../catalog/lists.ts";
import { resolveSelectedModel } from "../catalog/selection.ts";
import { findGatewayAccess, type GatewayAccess } from "../gateway/access.ts";
import { createEngineProvider } from "../gateway/engine-provider.ts";
import { selectEngineModel } from "../gateway/select-model.ts";
import { FallbackLanguageModel } from "./fallback-model.ts";
import { withCommonMiddleware } from "./middleware.ts";
import { createProviderClient } from "./provider-client.ts";
import type { ModelClientResult } from "./types.ts";

export type { ModelClient, ModelClientResult } from "./types.ts";

const logger = createLogger("getModelClient");

/** The client for a selection: through the gateway, by an automatic choice, or direct. */
export async function getModelClient(
  model: ModelSelection,
  settings: UserSettings,
  resolved?: ResolvedModelSelection,
): Promise<ModelClientResult> {
  // A selection that the caller has already resolved is used as it is, and `model` is then
  // ignored. Otherwise `model` takes the place of the one saved in the settings.
  const selection = resolved ?? (await resolveSelectedModel({ ...settings, selectedModel: model }));
  const result = await chooseClient(selection, settings);
  // Wrapped here and not in `chooseClient`, which can run twice for an automatic choice and would
  // then wrap the model twice.
  return { ...result, modelClient: await withCommonMiddleware(result.modelClient) };
}

async function chooseClient(
  model: ResolvedModelSelection,
  settings: UserSettings,
): Promise<ModelClientResult> {
  const provider = await requireProvider(model.provider);

  const gateway = findGatewayAccess(settings);
  if (gateway) {
    // An empty prefix is a valid one, so the test is for undefined: only a provider without any
    // prefix is not served. An override of the engine's address sends every provider through the
    // gateway.
    if (provider.gatewayPrefix !== undefined || engineUrlOverride())
      return gatewayClient(gateway, provider, model, settings);
    logger.warn(`The gateway does not serve provider ${provider.id}; calling it directly`);
  }

  if (model.provider !== "auto") {
    const { modelClient } = await createProviderClient(model, settings, provider);
    return { modelClient, isEngineEnabled: false };
  }
  // Only the provider "auto" gets this far. Its model "free" has a fixed list; any other name
  // means a choice by key.
  return model.name === "free"
    ? openRouterFallbackClient(FREE_OPENROUTER_MODELS, model, settings)
    : firstProviderWithKey(model, settings);
}

async function gatewayClient(
  access: GatewayAccess,
  { gatewayPrefix = "" }: LanguageModelProvider,
  model: ResolvedModelSelection,
  settings: UserSettings,
): Promise<ModelClientResult> {
  const isSmartContextEnabled = settings.enableProSmartFilesContextMode;
  // Lazy edits need all three conditions: a mode other than "ask", the setting explicitly true,
  // and a version other than "v2".
  const provider = await createEngineProvider({
    ...access,
    settings,
    modelSelection: model,
    velkrinStudioOptions: {
      enableLazyEdits:
        settings.selectedChatMode !== "ask" &&
        settings.enableProLazyEditsMode === true &&
        settings.proLazyEditsMode !== "v2",
      enableSmartFilesContext: isSmartContextEnabled,
      enableWebSearch: settings.enableProWebSearch,
    },
  });
  // With the prefix `openrouter/`, the name `a/b:free` becomes `openrouter/a/b`. A provider that
  // is here only because of the override has no prefix, and its name goes out without one.
  const modelId = gatewayPrefix + model.name.replace(/:free.*/, "");
  return {
    modelClient: await selectEngineModel({ model, settings, provider, modelId }),
    isEngineEnabled: true,
    isSmartContextEnabled,
  };
}

async function firstProviderWithKey(
  { effortLevel }: ResolvedModelSelection,
  settings: UserSettings,
): Promise<ModelClientResult> {
  const alias = await findAutoAlias(settings);
  if (!alias) throw new VelkrinStudioError(autoFindsNoModel, ErrorKind.Precondition);
  const { providerId: provider, apiName: name } = alias;
  logger.info(`Using provider: ${provider} model: ${name}`);
  // The effort of the original selection is carried over to the model that was found.
  const model = { provider, name, effortLevel };
  // The other providers go through `chooseClient` again, so a gateway that does not serve "auto"
  // can still serve them. The alias must never name "auto" itself, or the two functions would call
  // each other without end.
  return provider === "openrouter"
    ? openRouterFallbackClient([name, OPENROUTER_FREE_MODEL], model, settings)
    : chooseClient(model, settings);
}

async function openRouterFallbackClient(
  names: readonly string[],
  { effortLevel }: ResolvedModelSelection,
  settings: UserSettings,
): Promise<ModelClientResult> {
  const provider = await findProvider("openrouter");
  if (!provider) throw new VelkrinStudioError("OpenRouter provider not found", ErrorKind.NotFound);
  // The model found may be the free one already, and the set keeps it from being tried twice. Both
  // the set and `Promise.all` keep the order, which is the order in which the models are tried.
  const clients = await Promise.all(
    [...new Set(names)].map((name) =>
      createProviderClient({ provider: provider.id, name, effortLevel }, settings, provider),
    ),
  );
  // Only the bare models go on. Flags of the single clients would be lost here, but the OpenRouter
  // factory sets none.
  const models = clients.map(({ modelClient }) => modelClient.model);
  return {
    modelClient: {
      model: new FallbackLanguageModel({ models }),
      builtinProviderId: provider.id,
    },
    isEngineEnabled: false,
  };
}
