/*
 * Describes the providers that are known without asking any service. The cloud rows hold only what
 * differs between them, and one mapping adds the type and the environment variable. The catalog
 * takes the cloud list as its fallback and as the source of gateway prefixes that the service
 * leaves out.
 */
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { PROVIDER_TO_ENV_VAR } from "#bridge/shared/models/providers.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";

/**
 * Each row sets `gatewayPrefix`, because `hasAccess` counts a provider as reachable over the
 * gateway as soon as that field is defined. A prefix does not identify a provider: Google and
 * Vertex share "gemini/". The row "auto" stands for the automatic choice, and has no website when
 * no address is configured.
 */
const cloudProviders: readonly Omit<LanguageModelProvider, "type">[] = [
  {
    id: "openai",
    name: "OpenAI",
    hasFreeTier: false,
    gatewayPrefix: "",
    websiteUrl: "https://platform.openai.com/api-keys",
  },
  {
    id: "anthropic",
    name: "Anthropic",
    hasFreeTier: false,
    gatewayPrefix: "anthropic/",
    websiteUrl: "https://console.anthropic.com/settings/keys",
  },
  {
    id: "google",
    name: "Google",
    hasFreeTier: true,
    gatewayPrefix: "gemini/",
    websiteUrl: "https://aistudio.google.com/app/apikey",
  },
  {
    id: "vertex",
    name: "Google Vertex AI",
    hasFreeTier: false,
    gatewayPrefix: "gemini/",
    secondary: true,
    websiteUrl: "https://console.cloud.google.com/vertex-ai",
  },
  {
    id: "openrouter",
    name: "OpenRouter",
    hasFreeTier: true,
    gatewayPrefix: "openrouter/",
    websiteUrl: "https://openrouter.ai/settings/keys",
  },
  {
    id: "auto",
    name: "VelkrinStudio",
    gatewayPrefix: "velkrinStudio/",
    websiteUrl: serviceAddress("website") ?? undefined,
  },
  {
    id: "azure",
    name: "Azure OpenAI",
    hasFreeTier: false,
    gatewayPrefix: "",
    secondary: true,
    websiteUrl: "https://portal.azure.com/",
  },
  {
    id: "xai",
    name: "xAI",
    hasFreeTier: false,
    gatewayPrefix: "xai/",
    secondary: true,
    websiteUrl: "https://console.x.ai/",
  },
  {
    id: "bedrock",
    name: "AWS Bedrock",
    hasFreeTier: false,
    gatewayPrefix: "bedrock/",
    secondary: true,
    websiteUrl: "https://console.aws.amazon.com/bedrock/",
  },
  {
    id: "minimax",
    name: "MiniMax",
    hasFreeTier: false,
    gatewayPrefix: "minimax/",
    secondary: true,
    websiteUrl: "https://platform.minimax.io/",
  },
];

/**
 * The id is also the key into `PROVIDER_TO_ENV_VAR`, so the two have to be spelled alike.
 */
export const CLOUD_PROVIDERS: readonly LanguageModelProvider[] = cloudProviders.map((provider) => ({
  ...provider,
  envVarName: PROVIDER_TO_ENV_VAR[provider.id],
  type: "cloud",
}));

/**
 * Without a gateway prefix, these never count as reachable over the gateway. They are not part of
 * the fallback catalog either, which holds cloud providers only.
 */
export const LOCAL_PROVIDERS: readonly LanguageModelProvider[] = [
  { id: "ollama", name: "Ollama", hasFreeTier: true, type: "local" },
  { id: "lmstudio", name: "LM Studio", hasFreeTier: true, type: "local" },
];
