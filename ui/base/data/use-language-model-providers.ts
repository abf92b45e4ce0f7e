import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { isProviderConfigured } from "./provider-configured.ts";
import { useSettings } from "./use-settings.ts";

const localProviders = ["ollama", "lmstudio"];
/** Those among which the model "auto" chooses. */
const automaticProviders = ["openai", "anthropic", "google", "openrouter"];
const cloudProviders = [
  "openai",
  "anthropic",
  "google",
  "vertex",
  "auto",
  "openrouter",
  "azure",
  "xai",
  "bedrock",
  "minimax",
];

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

  const isAnyProviderSetup = () => {
    const model = settings?.selectedModel;
    if (model && localProviders.includes(model.provider) && model.name.trim()) return true;
    const customProviders = (providerData ?? []).filter(({ type }) => type === "custom");
    return [...cloudProviders, ...customProviders.map(({ id }) => id)].some(isProviderSetup);
  };

  /** Whether a prompt could be sent now. The gateway serves the models of every cloud provider. */
  const isSelectedModelSetup = () => {
    const provider = settings?.selectedModel.provider;
    if (provider === undefined) return false;
    if (localProviders.includes(provider) || isProviderSetup("auto")) return true;
    if (provider !== "auto") return isProviderSetup(provider);
    const candidates = settings?.autoModelCandidates?.map((model) => model.provider) ?? [];
    return [...candidates, ...automaticProviders].some(isProviderSetup);
  };

  return { ...query, isProviderSetup, isAnyProviderSetup, isSelectedModelSetup };
}
