import type { LanguageModelProvider, LocalModel } from "#bridge/contracts/language-model.ts";
import type {
  ModelSelection,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import { AUTO_ALIAS_IDS } from "./catalog/aliases.ts";
import { resolveModelAlias } from "./catalog/catalog.ts";
import { findProvider, listCustomModels, listLanguageModelProviders } from "./catalog/lists.ts";
import { findCatalogModel, resolveModelSelection } from "./catalog/selection.ts";
import { isGatewayInUse } from "./gateway/access.ts";
import { fetchOllamaModels, listLmStudioModels } from "./local/lists.ts";
import { findOllamaModel } from "./local/ollama.ts";
import { findProviderKey } from "./provider-key.ts";

/**
 * Replaces the model "auto" by the first of the user's candidates that can be called. Without
 * such a candidate it stays, and its client makes the built-in choice; if that has nothing to
 * choose from, the user's own models serve.
 */
export async function chooseAutoCandidate(
  model: ResolvedModelSelection,
  settings: UserSettings,
): Promise<ResolvedModelSelection> {
  if (model.provider !== "auto" || model.name !== "auto") return model;
  for (const candidate of settings.autoModelCandidates ?? []) {
    if (await canBeCalled(candidate, settings))
      return resolveModelSelection({ model: candidate, preferredEffortLevel: model.effortLevel });
  }
  if (isGatewayInUse(settings) || (await findAutoAlias(settings))) return model;
  const own = await findOwnModel();
  return own ? resolveModelSelection({ model: own }) : model;
}

/** The built-in choice: the first model whose provider has a key. */
export async function findAutoAlias(settings: UserSettings) {
  for (const id of AUTO_ALIAS_IDS) {
    const alias = await resolveModelAlias(id);
    const provider = alias && (await findProvider(alias.providerId));
    if (provider && (await findProviderKey(provider, settings))) return alias;
  }
  return undefined;
}

/** A model of a provider that the user added, or of a local server that runs. */
async function findOwnModel(): Promise<ModelSelection | undefined> {
  for (const { id, type } of await listLanguageModelProviders()) {
    const [model] = type === "custom" ? listCustomModels(id) : [];
    if (model) return { provider: id, name: model.apiName, customModelId: model.id };
  }
  for (const find of [findOllamaChatModel, findLmStudioModel]) {
    const model = await find().catch(() => undefined);
    if (model) return { provider: model.provider, name: model.modelName };
  }
  return undefined;
}

/** The newest comes first, and may only be there to compare texts. */
async function findOllamaChatModel(): Promise<LocalModel | undefined> {
  const { models } = await fetchOllamaModels();
  for (const model of models)
    if ((await findOllamaModel(model.modelName))?.takesTools) return model;
  return models[0];
}

const findLmStudioModel = async () => (await listLmStudioModels()).models[0];

async function canBeCalled(candidate: ModelSelection, settings: UserSettings): Promise<boolean> {
  const provider = await findProvider(candidate.provider);
  if (!provider || !(await hasAccess(provider, settings))) return false;
  // A model that has left the catalog can no longer be unticked in the settings.
  return (await findCatalogModel(candidate)) !== undefined;
}

/** Whether the user has set up a provider of the cloud, or one of their own. */
export async function hasAccess(
  provider: LanguageModelProvider,
  settings: UserSettings,
): Promise<boolean> {
  return (
    (isGatewayInUse(settings) && provider.gatewayPrefix !== undefined) ||
    // The user's own server may need no key.
    provider.type === "custom" ||
    settings.providerSettings[provider.id]?.serviceAccountKey !== undefined ||
    (await findProviderKey(provider, settings)) !== undefined
  );
}
