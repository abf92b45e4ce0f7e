// Each provider's library is imported on first use: together they would double the start-up time.
import type { LanguageModelV4, LanguageModelV4Middleware } from "@ai-sdk/provider";
import { z } from "zod";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ProviderSetting } from "#bridge/shared/settings/accounts.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { getShellEnvVar } from "#host/base/login-shell.ts";
import {
  getGoogleBaseUrl,
  getLmStudioBaseUrl,
  getMiniMaxBaseUrl,
  getOllamaBaseUrl,
  getOpenRouterBaseUrl,
  getVertexBaseUrl,
  providerAddressOverride,
} from "../addresses.ts";
import { loadForCall } from "../local/lm-studio.ts";
import { OllamaModel } from "../local/ollama-model.ts";
import { findOllamaModel } from "../local/ollama.ts";
import { estimateCall } from "../local/window.ts";
import { findProviderKey } from "../provider-key.ts";
import { extraProviderOptions, openRouterHeaders } from "./common-options.ts";
import { withMiddleware } from "./middleware.ts";
import { withMiniMaxErrors } from "./minimax-errors.ts";
import { withEffort } from "./reasoning.ts";
import { strictRoles } from "./strict-roles.ts";
import type { ModelClient } from "./types.ts";

const logger = createLogger("getModelClient");

/**
 * What a factory gets to work with, built anew by `createProviderClient` for each client.
 * `modelName` is already trimmed, and `setting` is an empty object when nothing is saved for the
 * provider.
 */
interface ClientRequest {
  modelName: string;
  provider: LanguageModelProvider;
  setting: ProviderSetting;
  /** The key and the options that all libraries take. */
  common: { apiKey: string | undefined; fetch: typeof fetch };
}

/**
 * The provider id is left out because `createProviderClient` adds it to every result.
 */
type ClientFactory = (request: ClientRequest) => Promise<Omit<ModelClient, "builtinProviderId">>;

/**
 * Looked up by provider id. A built-in provider without an entry here is refused as unsupported;
 * custom ones do not use this table.
 */
const factories: Readonly<Record<string, ClientFactory>> = {
  async openai({ modelName, common }) {
    const { createOpenAI } = await import("@ai-sdk/openai");
    // Undefined unless an override is set, and the library then uses its own default address. The
    // same holds for the other factories that pass an override.
    const baseURL = providerAddressOverride("openai");
    return { model: createOpenAI({ ...common, baseURL }).responses(modelName) };
  },

  async anthropic({ modelName, common }) {
    const { createAnthropic } = await import("@ai-sdk/anthropic");
    const baseURL = providerAddressOverride("anthropic");
    return {
      model: createAnthropic({ ...common, baseURL })(modelName),
      supportsCacheControl: true,
    };
  },

  async xai({ modelName, common }) {
    const { createXai } = await import("@ai-sdk/xai");
    return { model: createXai({ ...common, baseURL: providerAddressOverride("xai") })(modelName) };
  },

  async google({ modelName, common }) {
    const { createGoogle } = await import("@ai-sdk/google");
    return { model: createGoogle({ ...common, baseURL: getGoogleBaseUrl() })(modelName) };
  },

  async vertex({ modelName, setting, common }) {
    const { createVertex } = await import("@ai-sdk/google-vertex");
    // Vertex signs in with a service account, so of the shared options only `fetch` is passed on.
    // The address contains both project and location and can be built only when both are known.
    // Without a saved key the library looks for Google credentials in the environment by itself.
    const { projectId: project, location, serviceAccountKey } = setting;
    const vertex = createVertex({
      fetch: common.fetch,
      project,
      location,
      baseURL: project && location ? getVertexBaseUrl(project, location) : undefined,
      googleAuthOptions: serviceAccountKey?.value
        ? { credentials: parseServiceAccountKey(serviceAccountKey.value) }
        : undefined,
    });
    // A name with a slash counts as a full resource path. A plain `gemini-2.5-pro` becomes
    // `publishers/google/models/gemini-2.5-pro`.
    return {
      model: vertex(modelName.includes("/") ? modelName : `publishers/google/models/${modelName}`),
    };
  },

  async openrouter({ modelName, common }) {
    const { createOpenRouter } = await import("@openrouter/ai-sdk-provider");
    const options = { baseURL: getOpenRouterBaseUrl(), headers: openRouterHeaders() };
    const model = createOpenRouter({ ...common, ...options })(modelName);
    return { model: await withMiddleware(model, strictRoles) };
  },

  async azure(request) {
    return { model: await azureModel(request) };
  },

  async ollama(request) {
    const { modelName, common } = request;
    // A model that the lookup finds is called through Ollama's own API, with what is known about
    // it. For any other name the OpenAI-compatible endpoint of the same server has to do.
    const info = await findOllamaModel(modelName);
    const model = info
      ? await withMiddleware(new OllamaModel(modelName, info, common.fetch), strictRoles)
      : await compatibleModel(request, { baseURL: `${getOllamaBaseUrl()}/v1`, includeUsage: true });
    return { model, needsThoughts: true };
  },

  async lmstudio(request) {
    // A configured address is used exactly as given, so it must include the version segment
    // itself; only the default gets `/v1` appended.
    const baseURL = request.provider.apiBaseUrl ?? `${getLmStudioBaseUrl()}/v1`;
    const model = await compatibleModel(request, { baseURL, includeUsage: true });
    return { model: await withMiddleware(model, loadInLmStudio), needsThoughts: true };
  },

  async bedrock({ modelName, common }) {
    const { createAmazonBedrock } = await import("@ai-sdk/amazon-bedrock");
    // An empty variable counts as unset, hence `||` and not `??`.
    const region = (await getShellEnvVar("AWS_REGION")) || "us-east-1";
    const baseURL = providerAddressOverride("bedrock");
    return { model: createAmazonBedrock({ ...common, region, baseURL })(modelName) };
  },

  async minimax(request) {
    // Passed among the options, this replaces the shared `fetch`, because `compatibleModel`
    // spreads its options last.
    const fetch = withMiniMaxErrors(request.common.fetch);
    const model = await compatibleModel(request, { baseURL: getMiniMaxBaseUrl(), fetch });
    return { model, needsThoughts: true };
  },
};

const customClient: ClientFactory = async (request) => {
  const { id, apiBaseUrl: baseURL } = request.provider;
  if (!baseURL) throw notSetUp(`Custom provider ${id} is missing the API Base URL.`);
  // The library looks for its options under the part of its name before the first dot.
  const name = id.replaceAll(".", "_");
  return { model: await compatibleModel(request, { name, baseURL }), needsThoughts: true };
};

/** A client that talks to the provider itself. A missing key fails only the first call. */
export async function createProviderClient(
  model: ModelSelection & { effortLevel?: string },
  settings: Pick<UserSettings, "providerSettings">,
  provider: LanguageModelProvider,
): Promise<{ modelClient: ModelClient }> {
  // The type is tested before the id, so a custom provider cannot end up with a built-in factory
  // through its id.
  const factory = provider.type === "custom" ? customClient : factories[provider.id];
  if (!factory) {
    throw new VelkrinStudioError(
      `Unsupported model provider: ${provider.id}`,
      ErrorKind.Validation,
    );
  }
  // May be undefined. That does not stop the work here; only the Azure factory insists on a key
  // before it builds a model.
  const apiKey = await findProviderKey(provider, settings);
  const client = await factory({
    // A pasted id often ends with a blank, which nobody sees.
    modelName: model.name.trim(),
    provider,
    setting: settings.providerSettings[provider.id] ?? {},
    common: { apiKey, ...extraProviderOptions(apiKey) },
  });
  const modelClient = { ...client, builtinProviderId: provider.id };
  // The effort is wrapped around whatever the factory returned, and so outside middleware such as
  // `strictRoles`. Without a level the model stays as it is.
  if (model.effortLevel)
    modelClient.model = await withMiddleware(
      client.model,
      withEffort(model.name, model.effortLevel),
    );
  return { modelClient };
}

/** A model of a server that speaks OpenAI's chat completions. */
async function compatibleModel(
  { modelName, provider, common }: ClientRequest,
  options: {
    baseURL: string;
    name?: string;
    apiKey?: string;
    headers?: Record<string, string>;
    /**
     * Asks the server to report token usage in the stream; LM Studio then receives
     * `stream_options: { include_usage: true }`.
     */
    includeUsage?: boolean;
    fetch?: typeof fetch;
  },
): Promise<LanguageModelV4> {
  const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible");
  // Later spreads win: `options` over `common`, and both over the provider's id as the name. A
  // caller should leave out a field it does not need, because an explicit undefined would also
  // overwrite the shared value.
  const model = createOpenAICompatible({ name: provider.id, ...common, ...options })(modelName);
  return withMiddleware(model, strictRoles);
}

/** Once its own window is too short, the server refuses the call. */
const loadInLmStudio: LanguageModelV4Middleware = {
  specificationVersion: "v4",
  // The load is awaited before the request starts, so that the model has a window large enough for
  // the estimated size of this call. If loading fails, no request is sent. Calls that do not
  // stream pass through without this step.
  async wrapStream({ doStream, model, params }) {
    await loadForCall(model.modelId, estimateCall(params));
    return doStream();
  },
};

async function azureModel(request: ClientRequest): Promise<LanguageModelV4> {
  const testUrl = await getShellEnvVar("TEST_AZURE_BASE_URL");
  if (testUrl) {
    logger.info(`Using test Azure base URL: ${testUrl}`);
    return compatibleModel(request, { name: "azure-test", baseURL: testUrl, apiKey: "test" });
  }
  const { modelName, setting, common } = request;
  // A saved name of blanks only is trimmed to nothing and gives way to the environment. The
  // pattern below then takes what stands between an optional scheme and the first dot, slash or
  // blank, so a plain name comes through unchanged and a whole address is cut down to its first
  // label.
  const named = setting.resourceName?.trim() || (await getShellEnvVar("AZURE_RESOURCE_NAME"));
  // Azure's own pages show the whole address, "https://name.openai.azure.com/".
  const resourceName = /^\s*(?:https?:\/\/)?([^\s./]+)/.exec(named ?? "")?.[1];
  if (!resourceName) {
    throw notSetUp(
      "Azure OpenAI resource name is required. Provide it in Settings or set the AZURE_RESOURCE_NAME environment variable.",
    );
  }
  // Checked after the resource name, so when both are missing the user is told about the name
  // first.
  if (!common.apiKey) {
    throw notSetUp(
      "Azure OpenAI API key is required. Provide it in Settings or set the AZURE_API_KEY environment variable.",
    );
  }
  const { createAzure } = await import("@ai-sdk/azure");
  const baseURL = providerAddressOverride("azure");
  return createAzure({ ...common, resourceName, baseURL })(modelName);
}

function parseServiceAccountKey(text: string) {
  try {
    // Any JSON object passes with all its fields kept; their content is left to the Google
    // library. Valid JSON of another kind, such as a number or a list, fails with the same message
    // as broken text.
    return z.looseObject({}).parse(JSON.parse(text));
  } catch {
    // The parser's own message would quote a piece of the key.
    throw notSetUp("The Vertex AI service account key is not valid JSON.");
  }
}

/**
 * For what the user has to fill in before a call can work, as opposed to an unknown provider,
 * which is a validation error.
 */
function notSetUp(message: string): VelkrinStudioError {
  return new VelkrinStudioError(message, ErrorKind.Precondition);
}
