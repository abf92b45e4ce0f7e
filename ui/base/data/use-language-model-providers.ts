import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { isProviderConfigured } from "./provider-configured.ts";
import { useSettings } from "./use-settings.ts";

/** The model providers, and whether the user has set them up. */
export function useLanguageModelProviders() {
  const query = useQuery({
    queryKey: queryKeys.languageModels.providers,
    queryFn: () => ipcClient.languageModel.getProviders(),
  });
  const { settings, envVars } = useSettings();
  const { data: providerData, isLoading } = query;

  const isProviderSetup = (providerId: string) =>
    isProviderConfigured(providerId, { settings, envVars, providerData, isLoading });

  const isLocal = (providerId: string) =>
    providerData?.some(({ id, type }) => id === providerId && type === "local") ?? false;

  const isAnyProviderSetup = () => {
    const model = settings?.selectedModel;
    if (model && isLocal(model.provider) && model.name.trim()) return true;
    const remote = (providerData ?? []).filter(({ type }) => type !== "local");
    return remote.some(({ id }) => isProviderSetup(id));
  };

  /** Whether a prompt could be sent now. The gateway serves the models of every cloud provider. */
  const isSelectedModelSetup = () => {
    const provider = settings?.selectedModel.provider;
    if (provider === undefined) return false;
    if (isLocal(provider) || isProviderSetup("auto")) return true;
    if (provider !== "auto") return isProviderSetup(provider);
    const candidates = settings?.autoModelCandidates?.map((model) => model.provider) ?? [];
    const ofAuto = (providerData ?? []).flatMap(({ id, servesAuto }) => (servesAuto ? id : []));
    return [...candidates, ...ofAuto].some(isProviderSetup);
  };

  return { ...query, isProviderSetup, isAnyProviderSetup, isSelectedModelSetup };
}
