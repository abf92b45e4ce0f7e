// The models that the phone offers: those of providers that this machine has set up.
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { db, languageModelProviders, languageModels } from "#host/core/database/index.ts";
import { MODEL_OPTIONS } from "#host/models/catalog/built-in-models.ts";

interface MobileModelOption {
  /** The model's API name. */
  id: string;
  name: string;
  provider: string;
  customModelId?: number;
  tag: string;
  description: string;
}

/** A local proxy that earlier versions added as a custom provider. */
export const retiredProvider = { id: "custom::anitygravity", address: "127.0.0.1:8045" };

const keyVariables: Record<string, string[]> = {
  google: ["GEMINI_API_KEY", "GOOGLE_GENERATIVE_AI_API_KEY"],
  deepseek: ["DEEPSEEK_API_KEY"],
  anthropic: ["ANTHROPIC_API_KEY"],
  openai: ["OPENAI_API_KEY"],
};

const fixedOptions: Record<string, [id: string, name: string, tag: string, text: string][]> = {
  google: optionsOf("google"),
  deepseek: [
    ["deepseek-chat", "DeepSeek V3", "Coding", "General & code generation"],
    ["deepseek-reasoner", "DeepSeek R1", "Reasoning", "Open reasoning model"],
  ],
  anthropic: optionsOf("anthropic"),
  openai: optionsOf("openai"),
  auto: [["auto", "Auto Router", "Auto", "Routes based on complexity"]],
};

/** The first of the built-in list, which leaves out what the provider no longer has. */
function optionsOf(provider: string): [id: string, name: string, tag: string, text: string][] {
  const models = MODEL_OPTIONS[provider]?.slice(0, 3) ?? [];
  return models.map((model) => [
    model.apiName,
    model.displayName,
    model.tag ?? "Cloud",
    model.description ?? "",
  ]);
}

export function hasProviderKey(settings: UserSettings, provider: string): boolean {
  return (
    Boolean(settings.providerSettings[provider]?.apiKey?.value) ||
    (keyVariables[provider] ?? []).some((name) => process.env[name])
  );
}

export function listModelOptions(settings: UserSettings): MobileModelOption[] {
  const fixed = Object.entries(fixedOptions)
    .filter(([provider]) => hasProviderKey(settings, provider))
    .flatMap(([provider, models]) =>
      models.map(([id, name, tag, description]) => ({ id, name, provider, tag, description })),
    );
  const options = [...listCustomOptions(settings), ...fixed];
  const { name, provider, customModelId } = settings.selectedModel;
  if (!name || options.some(({ id }) => id === name)) return options;
  const description = "Currently active default model in Velkrin Studio";
  return [
    { id: name, name, provider, customModelId, tag: "Active Default", description },
    ...options,
  ];
}

function listCustomOptions(settings: UserSettings): MobileModelOption[] {
  const withAddress = db
    .select()
    .from(languageModelProviders)
    .all()
    .filter(
      ({ id, api_base_url: url }) =>
        url && id !== retiredProvider.id && !url.includes(retiredProvider.address),
    )
    .map(({ id }) => id);
  return db
    .select()
    .from(languageModels)
    .all()
    .map((model) => ({
      id: model.apiName,
      name: model.displayName || model.apiName,
      provider: model.customProviderId ?? model.builtinProviderId ?? "custom",
      customModelId: model.id,
      tag: "Desktop Custom",
      description: `Configured in Velkrin Studio via ${model.customProviderId?.replace("custom::", "") ?? "desktop"}`,
    }))
    .filter(({ provider }) => withAddress.includes(provider) || hasProviderKey(settings, provider));
}
