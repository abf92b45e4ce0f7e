import { buildMode } from "#host/base/build-mode.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";

const OLLAMA_PORT = 11434;

/** The variables that point a provider at another address, such as a proxy or a local server. */
const addressVariables = {
  openai: "OPENAI_BASE_URL",
  anthropic: "ANTHROPIC_BASE_URL",
  google: "GOOGLE_GEMINI_BASE_URL",
  vertex: "GOOGLE_VERTEX_BASE_URL",
  openrouter: "OPENROUTER_BASE_URL",
  azure: "AZURE_BASE_URL",
  xai: "XAI_BASE_URL",
  bedrock: "AWS_ENDPOINT_URL_BEDROCK_RUNTIME",
  minimax: "MINIMAX_BASE_URL",
} as const;

function addressIn(variable: string): string | undefined {
  return process.env[variable]?.trim().replace(/\/+$/, "") || undefined;
}

function fakeServerAddress(path: string): string | undefined {
  const port = process.env.FAKE_LLM_PORT;
  return port && buildMode() === "test" ? `http://127.0.0.1:${port}${path}` : undefined;
}

/** Returns nothing unless the environment replaces the provider's own address. */
export function providerAddressOverride(
  provider: keyof typeof addressVariables,
): string | undefined {
  return addressIn(addressVariables[provider]);
}

export function getGoogleBaseUrl(): string {
  return (
    providerAddressOverride("google") ??
    fakeServerAddress("/google/v1beta") ??
    "https://generativelanguage.googleapis.com/v1beta"
  );
}

export function getOpenRouterBaseUrl(): string {
  return (
    providerAddressOverride("openrouter") ??
    fakeServerAddress("/openrouter/v1") ??
    "https://openrouter.ai/api/v1"
  );
}

export function getMiniMaxBaseUrl(): string {
  return providerAddressOverride("minimax") ?? "https://api.minimax.io/v1";
}

export function getVertexBaseUrl(project: string, location: string): string {
  const region = location === "global" ? "" : `${location}-`;
  const host = providerAddressOverride("vertex") ?? `https://${region}aiplatform.googleapis.com`;
  return `${host}/v1/projects/${project}/locations/${location}`;
}

/** Accepts what Ollama itself accepts in `OLLAMA_HOST`: a host, with or without scheme and port. */
export function normalizeOllamaHost(setting: string | undefined): string {
  // The server listens at every address then, also with a port alone. Not every system can connect to these.
  const host = setting?.replace(/(?<=^|\/\/)(?:0\.0\.0\.0(?=[:/]|$)|(?=:\d))/, "127.0.0.1");
  if (!host) return `http://localhost:${OLLAMA_PORT}`;
  if (/^https?:\/\//.test(host)) return host;
  const colons = host.split(":").length - 1;
  if (colons === 1 || (host.startsWith("[") && host.includes("]:"))) return `http://${host}`;
  const needsBrackets = colons > 1 && !host.startsWith("[");
  return `http://${needsBrackets ? `[${host}]` : host}:${OLLAMA_PORT}`;
}

export function getOllamaBaseUrl(): string {
  return normalizeOllamaHost(addressIn("OLLAMA_HOST")).replace(/\/v1$/, "");
}

export function getLmStudioBaseUrl(): string {
  return addressIn("LM_STUDIO_BASE_URL_FOR_TESTING") ?? "http://localhost:1234";
}

/** The maker's model catalog, or null when this installation has none. */
export function getLanguageModelCatalogUrl(): string | null {
  const api = serviceAddress("api");
  return (
    addressIn("VELKRIN_STUDIO_LANGUAGE_MODEL_CATALOG_URL") ??
    fakeServerAddress("/api/language-model-catalog") ??
    (api && `${api}/v1/language-model-catalog`)
  );
}
