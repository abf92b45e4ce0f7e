// The libraries are imported on first use, as for the chat clients.
import type { ImageModelV4, LanguageModelV4 } from "@ai-sdk/provider";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import {
  ErrorKind,
  errorMessage,
  validationError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { modelLabel } from "#bridge/shared/models/providers.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  getGoogleBaseUrl,
  getLmStudioBaseUrl,
  getMiniMaxBaseUrl,
  getOpenRouterBaseUrl,
  providerAddressOverride,
} from "../addresses.ts";
import { requireProvider } from "../catalog/lists.ts";
import { extraProviderOptions, openRouterHeaders } from "../clients/common-options.ts";
import { requireProviderKey } from "../provider-key.ts";

const logger = createLogger("get_image_model_client");

type Settings = Pick<UserSettings, "providerSettings">;

/**
 * Both are made for the same model name: the first for the images endpoint, the second for the
 * chat that is tried after it.
 */
interface ImageProvider {
  imageModel(name: string): ImageModelV4;
  chatModel(name: string): LanguageModelV4;
}

type ProviderFactory = (
  common: { apiKey: string | undefined; fetch: typeof fetch },
  provider: LanguageModelProvider,
) => Promise<ImageProvider>;

/**
 * Keyed by the id of a provider. An id without an entry counts as unable to draw, so adding one
 * here also changes what canGenerateImages answers.
 */
const factories: Readonly<Record<string, ProviderFactory>> = {
  async openai(common) {
    const { createOpenAI } = await import("@ai-sdk/openai");
    const openai = createOpenAI({ ...common, baseURL: providerAddressOverride("openai") });
    // The chat method is named outright because the library's default for OpenAI is the Responses
    // API, while the fallback speaks to chat completions.
    return { imageModel: (name) => openai.image(name), chatModel: (name) => openai.chat(name) };
  },
  async google(common) {
    const { createGoogle } = await import("@ai-sdk/google");
    const google = createGoogle({ ...common, baseURL: getGoogleBaseUrl() });
    return { imageModel: (name) => google.image(name), chatModel: (name) => google.chat(name) };
  },
  openrouter: (common) =>
    likeOpenRouter({ ...common, baseURL: getOpenRouterBaseUrl(), headers: openRouterHeaders() }),
  // The common options are not passed on, so neither a key nor the common fetch is used for this
  // local server. An address saved with the provider goes before the usual one and is taken as it
  // stands, without "/v1" being added.
  lmstudio: (_common, { id, apiBaseUrl }) =>
    compatible({ name: id, baseURL: apiBaseUrl ?? `${getLmStudioBaseUrl()}/v1` }),
  minimax: (common, { id }) => compatible({ ...common, name: id, baseURL: getMiniMaxBaseUrl() }),
};

/**
 * A custom provider has no usual address to fall back on, so a missing or empty one ends the call
 * before a client is made.
 */
const customFactory: ProviderFactory = async (common, { id, apiBaseUrl }) => {
  if (!apiBaseUrl) throw validationError(`Custom provider ${id} is missing the API Base URL.`);
  return compatible({ ...common, name: id, baseURL: apiBaseUrl });
};

interface Server {
  baseURL: string;
  apiKey?: string | undefined;
  headers?: Record<string, string>;
  fetch?: typeof fetch;
}

/**
 * The name is split off because only the first client takes it. Everything else is shared, so both
 * clients speak to the same address with the same key, headers and fetch.
 */
async function compatible({ name, ...server }: Server & { name: string }): Promise<ImageProvider> {
  const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible");
  const client = createOpenAICompatible({ name, ...server });
  // OpenAI's protocol has no pictures in answers, and this client drops them. Servers send them like OpenRouter.
  const { chatModel } = await likeOpenRouter(server);
  return { imageModel: (model) => client.imageModel(model), chatModel };
}

/** Without a key the library would send the one that the environment has for OpenRouter. */
async function likeOpenRouter({ apiKey = "", ...server }: Server): Promise<ImageProvider> {
  const { createOpenRouter } = await import("@openrouter/ai-sdk-provider");
  const client = createOpenRouter({ apiKey, ...server });
  // The extra body asks the chat for a picture beside the text. A server that needs to be asked
  // would otherwise answer in words only.
  return {
    imageModel: (name) => client.imageModel(name),
    chatModel: (name) => client.chat(name, { extraBody: { modalities: ["image", "text"] } }),
  };
}

/**
 * The type is looked at first, so a custom provider whose id equals a key of the table still gets
 * its own address.
 */
const factoryOf = ({ id, type }: LanguageModelProvider) =>
  type === "custom" ? customFactory : factories[id];

export const canGenerateImages = (provider: LanguageModelProvider): boolean =>
  factoryOf(provider) !== undefined;

/**
 * The order decides which error the user sees: an unknown provider first, then one that cannot
 * draw, then a missing key. So nobody is asked for a key that would not help.
 */
async function getImageModelClient(selection: ModelSelection, settings: Settings) {
  const provider = await requireProvider(selection.provider);
  const factory = factoryOf(provider);
  if (!factory) {
    throw validationError(
      `Provider "${provider.name || provider.id}" does not support image generation. Use a custom OpenAI-compatible provider, OpenAI, or Google instead.`,
    );
  }
  const apiKey = await requireProviderKey(provider, settings);
  // The extra options are spread last and bring the fetch that each factory expects. They are
  // given the key as well, so they must be made after it is known.
  const client = await factory({ apiKey, ...extraProviderOptions(apiKey) }, provider);
  return {
    imageModel: client.imageModel(selection.name),
    chatModel: client.chatModel(selection.name),
  };
}

/** The chat would refuse it as well, and say only that this is no chat model. */
function isRefusal(error: unknown): boolean {
  // After several tries the library throws an error that wraps the others. The status stands on
  // the last of them, not on the wrapper.
  const last = error instanceof Error && "lastError" in error ? error.lastError : error;
  // Object() turns null and undefined into an empty object, so taking the field apart cannot
  // throw. A missing status becomes NaN and matches no list.
  const { statusCode } = Object(last) as { statusCode?: unknown };
  // These speak of the key, the payment, the permission or the rate, which are the same for the
  // chat.
  if ([401, 402, 403, 429].includes(Number(statusCode))) return true;
  const isAboutPrompt = /safety|moderation|policy|policies|blocked|refused|rejected/i;
  // These two can also mean that the endpoint does not suit the model, so the text decides. A 400
  // with "rejected by our safety system" is a refusal, while a 400 with "Not this way" lets the
  // chat try.
  return [400, 422].includes(Number(statusCode)) && isAboutPrompt.test(errorMessage(last));
}

/** Asks the provider's images endpoint, and then its chat: some models draw only there. */
export async function generateImageWithModel(
  selection: ModelSelection,
  settings: Settings,
  prompt: string,
  abortSignal?: AbortSignal,
): Promise<{ base64: string }> {
  // Stands outside the try block, so errors about the provider, its address or its key keep their
  // own kind and text.
  const { imageModel, chatModel } = await getImageModelClient(selection, settings);
  const { createDownload, generateImage, generateText } = await import("ai");
  const label = modelLabel(selection);
  const failure = (cause: unknown, note = "") =>
    new VelkrinStudioError(
      `Image generation failed for ${label}: ${errorMessage(cause)}${note}`,
      ErrorKind.External,
      { cause },
    );

  // Kept beyond the catch block because a failure of the chat may have to quote it.
  let endpointError: string;
  try {
    const { image } = await generateImage({ model: imageModel, prompt, abortSignal });
    return { base64: image.base64 };
  } catch (error) {
    // A cancelled call must not start a second, possibly billed one.
    if (abortSignal?.aborted || isRefusal(error)) throw failure(error);
    endpointError = errorMessage(error);
    logger.warn(
      `Dedicated image endpoint failed for ${label}, falling back to chat completions: ${endpointError}`,
    );
  }

  // The option for Google has the same purpose as the modalities in the extra body of the other
  // chats; clients of other providers do not read it.
  const { files } = await generateText({
    model: chatModel,
    prompt,
    abortSignal,
    providerOptions: { google: { responseModalities: ["TEXT", "IMAGE"] } },
  }).catch((error: unknown) => {
    // When both attempts fail with the same words, they are shown once. Otherwise the first reason
    // follows in brackets, since it may be the one that matters.
    const isNews = endpointError !== errorMessage(error);
    throw failure(error, isNews ? ` (images endpoint: ${endpointError})` : "");
  });
  const image = files.find(({ mediaType }) => mediaType.startsWith("image/"));
  // Base64 has no colon and so never parses as an address, which makes this test enough to tell
  // the two apart.
  if (image && URL.canParse(image.base64)) {
    // Some servers send the address of the picture, and the client passes it on as if it were the picture.
    const request = { url: new URL(image.base64), abortSignal };
    // The address comes from the answer of a server. The library's download refuses those on the
    // local network, which a plain fetch would open.
    const picture = await createDownload()(request).catch((error: unknown) => {
      throw failure(error);
    });
    return { base64: Buffer.from(picture.data).toString("base64") };
  }
  if (image) return { base64: image.base64 };
  // Reached when the chat answered without an error but sent no image, so there is no cause to
  // attach.
  throw new VelkrinStudioError(
    `${label} did not return an image from either the images endpoint or chat completions. Make sure the selected model actually supports image generation/output.`,
    ErrorKind.External,
  );
}
