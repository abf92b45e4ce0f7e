import { useQuery } from "@tanstack/react-query";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { isCustomProviderId } from "#bridge/shared/models/providers.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { isProviderConfigured } from "./provider-configured.ts";
import { modelsByProviderQuery } from "./use-language-models.ts";
import { useSettings } from "./use-settings.ts";

/** Not the gateway where it has no address: nobody could set it up, or use its models. */
export const isOffered = ({ id, apiBaseUrl }: LanguageModelProvider) =>
  id !== "auto" || apiBaseUrl !== undefined;

/** The model providers, and whether the user has set them up. */
export function useLanguageModelProviders() {
  const query = useQuery({
    queryKey: queryKeys.languageModels.providers,
    queryFn: () => ipcClient.languageModel.getProviders(),
  });
  const { settings, envVars } = useSettings();
  const { data: providerData, isLoading } = query;

  // Providers of the user's own may need no key, but they have no models until the user adds one.
  const hasCustom = providerData?.some(({ type }) => type === "custom") ?? false;
  const { data: models } = useQuery({ ...modelsByProviderQuery, enabled: hasCustom });
  const hasOwnModels = (providerId: string) =>
    isCustomProviderId(providerId) && (models?.[providerId]?.length ?? 0) > 0;

  const isProviderSetup = (providerId: string) =>
    hasOwnModels(providerId) ||
    isProviderConfigured(providerId, { settings, envVars, providerData, isLoading });

  const canAnswer = (providerId: string) =>
    isCustomProviderId(providerId) ? hasOwnModels(providerId) : isProviderSetup(providerId);

  const isLocal = (providerId: string) =>
    providerData?.some(({ id, type }) => id === providerId && type === "local") ?? false;

  const isAnyProviderSetup = () => {
    const model = settings?.selectedModel;
    if (model && isLocal(model.provider) && model.name.trim()) return true;
    const remote = (providerData ?? []).filter(({ type }) => type !== "local");
    return remote.some(({ id }) => canAnswer(id));
  };

  /** Whether a prompt could be sent now. The gateway serves the models of every cloud provider. */
  const isSelectedModelSetup = () => {
    const provider = settings?.selectedModel.provider;
    if (provider === undefined) return false;
    if (isLocal(provider) || isProviderSetup("auto")) return true;
    if (provider !== "auto") return canAnswer(provider);
    const candidates = settings?.autoModelCandidates?.map((model) => model.provider) ?? [];
    const ofAuto = (providerData ?? []).flatMap(({ id, servesAuto }) =>
      servesAuto || isCustomProviderId(id) ? id : [],
    );
    return [...candidates, ...ofAuto].some(canAnswer);
  };

  return { ...query, isProviderSetup, isAnyProviderSetup, isSelectedModelSetup };
}
