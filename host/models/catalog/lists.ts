/*
 * Puts together the providers and models to choose from, out of the catalog, the built-in tables,
 * the user's database rows and Google's own list. Lookups of models start with the provider, whose
 * type decides the sources: cloud providers have curated models, and rows of the user are added
 * for every type. If Google or the table of custom models fails, the list gets shorter and a log
 * entry is written, but the caller gets no error.
 */
import { eq } from "drizzle-orm";
import type { LanguageModel, LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { isCustomProviderId } from "#bridge/shared/models/providers.ts";
import { providerIsGone } from "#bridge/shared/models/turn-errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, languageModelProviders, languageModels } from "#host/core/database/index.ts";
import { engineBaseUrl } from "#host/core/service-addresses.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { findProviderKey } from "../provider-key.ts";
import { MODEL_OPTIONS } from "./built-in-models.ts";
import { CLOUD_PROVIDERS, LOCAL_PROVIDERS } from "./built-in-providers.ts";
import { missingFrom } from "./catalog-format.ts";
import { getLanguageModelCatalog } from "./catalog.ts";
import { discoverGoogleModels, mergeDiscoveredModels } from "./google-discovery.ts";

const logger = createLogger("language_model_helpers");

/** Cloud providers, then local ones, then the user's own. */
export async function listLanguageModelProviders(): Promise<LanguageModelProvider[]> {
  const { providers } = await getLanguageModelCatalog();
  const custom = db.select().from(languageModelProviders).all();
  // The catalog's providers keep their order, and built-in ones that it lacks follow. If it names
  // only anthropic, openai comes after that.
  return [
    ...[...providers, ...missingFrom(providers, CLOUD_PROVIDERS)].map(withGatewayAddress),
    ...LOCAL_PROVIDERS,
    ...custom.map(({ id, name, api_base_url, env_var_name }) => ({
      id,
      name,
      apiBaseUrl: api_base_url,
      envVarName: env_var_name ?? undefined,
      type: "custom" as const,
    })),
  ];
}

/** Tells the windows whether this installation has a gateway to set up. */
function withGatewayAddress(provider: LanguageModelProvider): LanguageModelProvider {
  // False for every provider but auto, and empty if there is no engine address; in both cases the
  // provider is returned unchanged.
  const apiBaseUrl = provider.id === "auto" && engineBaseUrl();
  return apiBaseUrl ? { ...provider, apiBaseUrl } : provider;
}

export async function findProvider(providerId: string): Promise<LanguageModelProvider | undefined> {
  // The first match wins, so a custom provider can't take the place of an earlier one with the
  // same id.
  return (await listLanguageModelProviders()).find(({ id }) => id === providerId);
}

/**
 * For callers that can't go on without the provider: they get a NotFound error where findProvider
 * returns undefined.
 */
export async function requireProvider(providerId: string): Promise<LanguageModelProvider> {
  const provider = await findProvider(providerId);
  if (provider) return provider;
  throw new VelkrinStudioError(providerIsGone(providerId), ErrorKind.NotFound);
}

/** The provider's own models, then those that the user added. For Google it asks the provider. */
export async function listLanguageModels({
  providerId,
}: {
  providerId: string;
}): Promise<LanguageModel[]> {
  const provider = await findProvider(providerId);
  if (!provider) {
    logger.warn(`Provider with ID "${providerId}" not found.`);
    return [];
  }
  // A custom provider has no models of its own here; its list consists of the user's rows alone.
  const own = provider.type === "cloud" ? await listCloudModels(provider) : [];
  return [...own, ...listCustomModels(providerId)];
}

/** Leaves out the local providers, whose models come from their servers. */
export async function listModelsByProvider(): Promise<Record<string, LanguageModel[]>> {
  // The providers are then asked side by side, so a slow answer from Google does not hold up the
  // others' lookups, though the result waits for it.
  const providers = (await listLanguageModelProviders()).filter(({ type }) => type !== "local");
  return Object.fromEntries(
    await Promise.all(
      providers.map(async ({ id }) => [id, await listLanguageModels({ providerId: id })] as const),
    ),
  );
}

export async function findCuratedModels(
  providerId: string,
): Promise<readonly LanguageModel[] | undefined> {
  const { modelsByProvider } = await getLanguageModelCatalog();
  // Only a missing entry falls through to the built-in models. An empty list from the catalog is
  // kept, so a service can leave a provider without models.
  return modelsByProvider[providerId] ?? MODEL_OPTIONS[providerId];
}

async function listCloudModels(provider: LanguageModelProvider): Promise<readonly LanguageModel[]> {
  const curated = await findCuratedModels(provider.id);
  // Undefined means that neither source knows the provider, which is worth a warning; an empty
  // list is not.
  if (!curated) {
    logger.warn(
      `Provider "${provider.id}" is cloud type but not found in builtin catalog or MODEL_OPTIONS.`,
    );
    return [];
  }
  if (provider.id !== "google") return curated;
  try {
    // Inside the try, so that trouble with reading the settings or the key also leaves the curated
    // models usable.
    const key = await findProviderKey(provider, readSettings());
    // Without a key no request is made.
    return key ? mergeDiscoveredModels(curated, await discoverGoogleModels(key)) : curated;
  } catch (error) {
    logger.warn(
      "Could not refresh Google model catalog; using the curated catalog",
      errorMessage(error),
    );
    return curated;
  }
}

/** Selects the rows of the models that the user added to this provider. */
export function isModelOfProvider(providerId: string) {
  const { customProviderId, builtinProviderId } = languageModels;
  // A row names its provider in one of two columns, depending on whether the provider is custom or
  // built in. Comparing the wrong one would find nothing.
  return eq(isCustomProviderId(providerId) ? customProviderId : builtinProviderId, providerId);
}

export function listCustomModels(providerId: string): LanguageModel[] {
  try {
    const rows = db.select().from(languageModels).where(isModelOfProvider(providerId)).all();
    // Empty columns hold null, which becomes undefined for the limits and an empty text for the
    // description. The id is what a selection's customModelId is matched against.
    return rows.map((row) => ({
      id: row.id,
      displayName: row.displayName,
      apiName: row.apiName,
      description: row.description ?? "",
      maxOutputTokens: row.max_output_tokens ?? undefined,
      contextWindow: row.context_window ?? undefined,
      type: "custom",
    }));
  } catch (error) {
    // To the caller a failed read looks like a provider without custom models; only the log tells
    // them apart.
    logger.error(`Failed to read the custom models of provider "${providerId}"`, error);
    return [];
  }
}
