import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { effortSettingsSchema } from "#bridge/shared/model-effort.ts";

const providerTypeSchema = z.enum(["cloud", "local", "custom"]);

export const languageModelProviderSchema = z.object({
  id: z.string(),
  name: z.string(),
  hasFreeTier: z.boolean().optional(),
  /** Where the user gets a key. */
  websiteUrl: z.string().optional(),
  /** Before the names of its models at the maker's gateway. */
  gatewayPrefix: z.string().optional(),
  secondary: z.boolean().optional(),
  /** The environment variable that may hold its key. */
  envVarName: z.string().optional(),
  apiBaseUrl: z.string().optional(),
  type: providerTypeSchema,
  isCustom: z.boolean().optional(),
  generatesImages: z.boolean().optional(),
  /** The model "auto" may choose one of its models. */
  servesAuto: z.boolean().optional(),
});
export type LanguageModelProvider = z.infer<typeof languageModelProviderSchema>;

export const languageModelSchema = z.object({
  /** Only the user's own models have one. */
  id: z.int().optional(),
  /** As its provider knows it. */
  apiName: z.string(),
  displayName: z.string(),
  description: z.string().optional(),
  tag: z.string().optional(),
  /** Colour classes of the tag. */
  tagColor: z.string().optional(),
  maxOutputTokens: z.number().optional(),
  contextWindow: z.number().optional(),
  temperature: z.number().optional(),
  /** The relative price. */
  dollarSigns: z.number().optional(),
  effortSettings: effortSettingsSchema.optional(),
  type: providerTypeSchema,
});
export type LanguageModel = z.infer<typeof languageModelSchema>;

const localModelSchema = z.object({
  provider: z.enum(["ollama", "lmstudio"]),
  modelName: z.string(),
  displayName: z.string(),
});
export type LocalModel = z.infer<typeof localModelSchema>;

const customProviderInputSchema = z.object({
  /** As the user typed it: without the prefix that it is stored under. */
  id: z.string(),
  name: z.string(),
  apiBaseUrl: z.string(),
  envVarName: z.string().optional(),
});
export type CustomProviderInput = z.infer<typeof customProviderInputSchema>;

const customModelInputSchema = z.object({
  /** The model to replace. It keeps its id, which selections carry. */
  id: z.int().optional(),
  apiName: z.string(),
  displayName: z.string(),
  providerId: z.string(),
  description: z.string().optional(),
  maxOutputTokens: z.number().optional(),
  contextWindow: z.number().optional(),
});
export type CustomModelInput = z.infer<typeof customModelInputSchema>;

const customModelRefSchema = z.object({
  /** Spares the other models of this name. */
  id: z.int().optional(),
  providerId: z.string(),
  modelApiName: z.string(),
});
export type CustomModelRef = z.infer<typeof customModelRefSchema>;

const ofProvider = z.object({ providerId: z.string() });
const localModels = z.object({ models: z.array(localModelSchema) });

const invalidates = (): QueryInvalidationScope[] => [{ family: "language-models" }];

export const languageModelContracts = {
  getProviders: defineContract({
    channel: "get-language-model-providers",
    input: z.void(),
    output: z.array(languageModelProviderSchema),
  }),
  getModels: defineContract({
    channel: "get-language-models",
    input: ofProvider,
    output: z.array(languageModelSchema),
  }),
  getModelsByProviders: defineContract({
    channel: "get-language-models-by-providers",
    input: z.void(),
    output: z.record(z.string(), z.array(languageModelSchema)),
  }),
  createCustomProvider: defineContract({
    channel: "create-custom-language-model-provider",
    input: customProviderInputSchema,
    output: languageModelProviderSchema,
    invalidates,
  }),
  editCustomProvider: defineContract({
    channel: "edit-custom-language-model-provider",
    input: customProviderInputSchema,
    output: languageModelProviderSchema,
    invalidates,
  }),
  /** Takes the id as it is stored. Also deletes the saved key. Chats and tasks go on with the default model. */
  deleteCustomProvider: defineContract({
    channel: "delete-custom-language-model-provider",
    input: ofProvider,
    output: z.void(),
    invalidates: () => [
      ...invalidates(),
      { family: "settings" },
      { family: "chats" },
      { family: "tasks" },
    ],
  }),
  createCustomModel: defineContract({
    channel: "create-custom-language-model",
    input: customModelInputSchema,
    output: z.void(),
    invalidates,
  }),
  /** Deletes the user's models of this API name, whatever their provider. */
  deleteCustomModel: defineContract({
    channel: "delete-custom-language-model",
    input: z.object({ modelId: z.string() }),
    output: z.void(),
    invalidates,
  }),
  /** Deletes the user's models of this API name at one provider. */
  deleteModel: defineContract({
    channel: "delete-custom-model",
    input: customModelRefSchema,
    output: z.void(),
    invalidates,
  }),
  /** The ids of the models that the server of a custom provider lists, if it does. */
  listServerModels: defineContract({
    channel: "list-server-models",
    input: ofProvider,
    output: z.array(z.string()),
  }),
  listOllamaModels: defineContract({
    channel: "local-models:list-ollama",
    input: z.void(),
    output: localModels,
  }),
  listLmStudioModels: defineContract({
    channel: "local-models:list-lmstudio",
    input: z.void(),
    output: localModels,
  }),
};
