/*
 * Brings the model catalog into one shape, whichever source it has. A document from the service is
 * checked by the remote schema and then normalized, with gaps filled from the built-in tables; the
 * fallback is made of those tables alone. Both ways set an expiry and a `source`, so that a holder
 * of the catalog can tell how long it lasts and where it came from.
 */
import { z } from "zod";
import {
  type LanguageModel,
  type LanguageModelProvider,
  languageModelProviderSchema,
  languageModelSchema,
} from "#bridge/contracts/language-model.ts";
import { PROVIDER_TO_ENV_VAR } from "#bridge/shared/models/providers.ts";
import {
  BUILT_IN_ALIASES,
  BUILT_IN_THEME_OPTIONS,
  type ModelAlias,
  modelAliasSchema,
  type ThemeGenerationOption,
  themeGenerationOptionSchema,
} from "./aliases.ts";
import { MODEL_OPTIONS } from "./built-in-models.ts";
import { CLOUD_PROVIDERS } from "./built-in-providers.ts";

/**
 * An hour for a remote catalog without a usable date of its own, but only 30 seconds for the
 * fallback, so that built-in data falls due for replacement much sooner.
 */
const REMOTE_LIFETIME_MS = 3_600_000;
const FALLBACK_LIFETIME_MS = 30_000;

/** The cloud providers with their models, and the aliases. */
export interface LanguageModelCatalog {
  providers: readonly LanguageModelProvider[];
  modelsByProvider: Readonly<Record<string, readonly LanguageModel[]>>;
  aliases: readonly ModelAlias[];
  themeGenerationOptions: readonly ThemeGenerationOption[];
  /** In milliseconds since the epoch. */
  expiresAt: number;
  source: "remote" | "fallback";
  version?: string;
}

/**
 * The service says `displayName` where the app says `name`; normalizing renames it. A provider of
 * any type but "cloud" fails the check of the whole document.
 */
const remoteProviderSchema = languageModelProviderSchema
  .pick({ id: true, hasFreeTier: true, websiteUrl: true, secondary: true, gatewayPrefix: true })
  .extend({ displayName: z.string(), type: z.literal("cloud") });

/**
 * The type is not taken from the document but set here, and a model without a description is
 * refused.
 */
const remoteModelSchema = languageModelSchema
  .omit({ id: true, type: true })
  .required({ description: true })
  .transform((model): LanguageModel => ({ ...model, type: "cloud" }));

/** The document of the catalog service. Fields that nothing here uses are dropped. */
export const remoteLanguageModelCatalogSchema = z.object({
  version: z.string(),
  expiresAt: z.string().optional(),
  providers: z.array(remoteProviderSchema),
  modelsByProvider: z.record(z.string(), z.array(remoteModelSchema)),
  aliases: z.array(modelAliasSchema),
  curatedSelections: z
    .object({ themeGenerationOptions: z.array(themeGenerationOptionSchema) })
    .optional(),
});
export type RemoteLanguageModelCatalog = z.output<typeof remoteLanguageModelCatalogSchema>;

/** Fills what the service left out with the built-in data. */
export function normalizeRemoteLanguageModelCatalog(
  remote: RemoteLanguageModelCatalog,
): LanguageModelCatalog {
  const { modelsByProvider, aliases } = remote;
  // An unreadable date becomes NaN, which is greater than nothing. It therefore gets the default
  // hour below, just as a date in the past does.
  const expiresAt = Date.parse(remote.expiresAt ?? "");
  // What the service sends wins, and built-in data only fills gaps. If it redefines
  // "velkrinStudio/auto/openai", its alias stands and the built-in one is left out, while built-in
  // aliases with other ids are still added. An empty list of "auto" models or theme options counts
  // as a gap.
  return {
    providers: remote.providers.map(({ displayName, ...provider }) => ({
      ...provider,
      name: displayName,
      gatewayPrefix:
        provider.gatewayPrefix ??
        CLOUD_PROVIDERS.find(({ id }) => id === provider.id)?.gatewayPrefix,
      envVarName: PROVIDER_TO_ENV_VAR[provider.id],
    })),
    modelsByProvider: {
      ...modelsByProvider,
      auto: unlessEmpty(modelsByProvider.auto) ?? MODEL_OPTIONS.auto ?? [],
    },
    aliases: [...aliases, ...missingFrom(aliases, BUILT_IN_ALIASES)],
    themeGenerationOptions:
      unlessEmpty(remote.curatedSelections?.themeGenerationOptions) ?? BUILT_IN_THEME_OPTIONS,
    expiresAt: expiresAt > Date.now() ? expiresAt : Date.now() + REMOTE_LIFETIME_MS,
    source: "remote",
    version: remote.version,
  };
}

export function buildFallbackLanguageModelCatalog(): LanguageModelCatalog {
  // The expiry counts from each call, while the lists are the shared built-in ones and must not be
  // changed.
  return {
    providers: CLOUD_PROVIDERS,
    modelsByProvider: MODEL_OPTIONS,
    aliases: BUILT_IN_ALIASES,
    themeGenerationOptions: BUILT_IN_THEME_OPTIONS,
    expiresAt: Date.now() + FALLBACK_LIFETIME_MS,
    source: "fallback",
  };
}

/** Returns the candidates whose ids are not in the list. */
export function missingFrom<T extends { id: string }>(
  list: readonly T[],
  candidates: readonly T[],
): T[] {
  // Compares ids only, and keeps the order of the candidates.
  return candidates.filter((candidate) => !list.some(({ id }) => id === candidate.id));
}

/**
 * Lets `??` treat an empty list like a missing one, which it would otherwise accept as a value.
 */
function unlessEmpty<T>(list: readonly T[] | undefined): readonly T[] | undefined {
  return list?.length ? list : undefined;
}
