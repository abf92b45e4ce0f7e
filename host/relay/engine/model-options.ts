// The models that the phone offers: those of providers that this machine has set up.
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { CUSTOM_PROVIDER_ID_PREFIX } from "#bridge/shared/models/providers.ts";
import { hasAccess } from "#host/models/auto-candidates.ts";
import {
  findProvider,
  listCustomModels,
  listLanguageModelProviders,
} from "#host/models/catalog/lists.ts";
import { MODEL_OPTIONS } from "#host/models/catalog/built-in-models.ts";
import { db, languageModels } from "#host/core/database/index.ts";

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

/** The list on the phone is short. */
const modelsOfProvider = 3;

/** Whether the desktop could use the model for its next prompt. */
export async function isSetUp(selection: ModelSelection, settings: UserSettings) {
  const { provider: id, name, customModelId } = selection;
  // "Auto" takes whatever is there.
  if (id === "auto" && name === "auto") return true;
  const provider = await findProvider(id);
  // The phone's list may be older than the user's last change.
  const added = listCustomModels(id);
  if (provider?.type === "custom") return added.some(({ apiName }) => apiName === name);
  if (customModelId !== undefined && !added.some((model) => model.id === customModelId))
    return false;
  return provider !== undefined && (provider.type === "local" || hasAccess(provider, settings));
}

export async function listModelOptions(settings: UserSettings): Promise<MobileModelOption[]> {
  const providers = (await listLanguageModelProviders()).filter(
    ({ id, apiBaseUrl }) =>
      id !== retiredProvider.id && !apiBaseUrl?.includes(retiredProvider.address),
  );
  const access = await Promise.all(providers.map((provider) => hasAccess(provider, settings)));
  const ids = providers.flatMap(({ id }, index) => (access[index] ? id : []));
  const own = db
    .select()
    .from(languageModels)
    .all()
    .map((model) => ({
      id: model.apiName,
      name: model.displayName || model.apiName,
      provider: model.customProviderId ?? model.builtinProviderId ?? "",
      customModelId: model.id,
      tag: "Desktop Custom",
      description: `Configured in Morvint Studio via ${model.customProviderId?.replace(CUSTOM_PROVIDER_ID_PREFIX, "") ?? "desktop"}`,
    }))
    .filter(({ provider }) => ids.includes(provider));
  const builtIn = ids.flatMap((provider) =>
    (MODEL_OPTIONS[provider] ?? []).slice(0, modelsOfProvider).map((model) => ({
      id: model.apiName,
      name: model.displayName,
      provider,
      tag: model.tag ?? "Cloud",
      description: model.description ?? "",
    })),
  );
  const options = [...own, ...builtIn];
  const { name, provider, customModelId } = settings.selectedModel;
  if (!name || options.some(({ id }) => id === name)) return options;
  if (!(await isSetUp(settings.selectedModel, settings))) return options;
  const description = "Currently active default model in Morvint Studio";
  return [
    { id: name, name, provider, customModelId, tag: "Active Default", description },
    ...options,
  ];
}
