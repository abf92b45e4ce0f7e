/*
 * Makes a video from a prompt with Google's Veo models and returns it as base64. The provider, the
 * name of the model and the key are checked first, and those errors reach the caller unchanged.
 * After that the AI SDK starts the job and waits for it, while the download of the finished clip
 * is done by a function given to it. Failures from there on are turned into errors with a kind
 * and, where the text allows it, a hint.
 */
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { modelLabel } from "#bridge/shared/models/providers.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { getGoogleBaseUrl } from "../addresses.ts";
import { requireProvider } from "../catalog/lists.ts";
import { extraProviderOptions } from "../clients/common-options.ts";
import { requireProviderKey } from "../provider-key.ts";

const logger = createLogger("get_video_model_client");

const example = 'e.g. "veo-3.1-generate-preview".';
/**
 * Both patterns are matched against the text of an error, since that is what is left to tell the
 * causes apart. One message may match both.
 */
const wrongModelPattern = /predictLongRunning|not found|not supported|unavailable/i;
const quotaPattern = /quota|rate.?limit|429|billing/i;

type Settings = Pick<UserSettings, "providerSettings">;

/**
 * Provider and name are checked before the key, so a wrong choice is reported even to someone who
 * has no key for Google.
 */
async function getVideoModelClient(selection: ModelSelection, settings: Settings) {
  const provider = await requireProvider(selection.provider);
  if (provider.id !== "google") {
    throw new VelkrinStudioError(
      `Provider "${provider.name || provider.id}" does not support video generation. Video generation is currently available through Google (Veo) models, ${example}`,
      ErrorKind.Validation,
    );
  }
  // Only the beginning counts, in any case: "Veo-3" passes and "imagen-3" does not.
  if (!/^veo/i.test(selection.name)) {
    throw new VelkrinStudioError(
      `"${selection.name}" is not a video generation model. Google video generation uses Veo models, ${example}`,
      ErrorKind.Validation,
    );
  }
  const apiKey = await requireProviderKey(provider, settings);
  const { createGoogle } = await import("@ai-sdk/google");
  const options = { apiKey, baseURL: getGoogleBaseUrl(), ...extraProviderOptions(apiKey) };
  return createGoogle(options).video(selection.name);
}

/** A failed call is not repeated, since every video is billed. */
export async function generateVideoWithModel(
  selection: ModelSelection,
  settings: Settings,
  prompt: string,
  abortSignal?: AbortSignal,
): Promise<{ base64: string; mediaType: string }> {
  // Outside the try block, so that a validation error is not wrapped as a failed generation.
  const model = await getVideoModelClient(selection, settings);
  const { experimental_generateVideo: generateVideo, NoVideoGeneratedError } = await import("ai");
  const label = modelLabel(selection);
  try {
    // Without the zero the library would repeat a failed start by itself.
    const { video } = await generateVideo({ model, prompt, abortSignal, maxRetries: 0, download });
    return { base64: video.base64, mediaType: video.mediaType };
  } catch (error) {
    const message = errorMessage(error);
    // An answer without a video is recognised by the library's own error or by the beginning of
    // the message, such as "No videos in" or "No valid videos in".
    if (NoVideoGeneratedError.isInstance(error) || /^No (valid )?videos in/.test(message)) {
      logger.warn(`No video from ${label}: ${message}`);
      throw new VelkrinStudioError(
        `${label} did not return a video. Make sure the selected model actually supports video generation.`,
        ErrorKind.External,
      );
    }
    logger.error(`Video generation error via ${label}: ${message}`);
    // Kind and hint are chosen separately. "Model not found in this quota" becomes a rate limit by
    // its kind, but gets the hint about the model.
    throw new VelkrinStudioError(
      `Video generation failed for ${label}: ${message}${hintFor(message)}`,
      quotaPattern.test(message) ? ErrorKind.RateLimited : ErrorKind.External,
    );
  }
}

/**
 * The library puts the API key into the address of a video, where Google refuses its newer keys, and
 * errors of the library's own download quote it. That also refuses a provider on the local network.
 */
async function download(request: { url: URL; abortSignal?: AbortSignal }) {
  // Compares scheme, host and port. The header with the key is therefore sent only to the address
  // that is set for Google, and other addresses go to the library's download with its own checks.
  if (request.url.origin !== new URL(getGoogleBaseUrl()).origin)
    return (await import("ai")).createDownload()(request);
  // A copy, so that the address held by the caller is not changed when the key is taken out.
  const url = new URL(request.url);
  // The key has to be read before the next line deletes it. An address without one gives an empty
  // header.
  const headers = { "x-goog-api-key": url.searchParams.get("key") ?? "" };
  url.searchParams.delete("key");
  const response = await fetch(url, { headers, signal: request.abortSignal });
  if (!response.ok) {
    // The unread body is given up so that its connection is released. Its text stays out of the
    // error, as it might repeat the request.
    await response.body?.cancel();
    throw new Error(`Failed to download the video (HTTP ${response.status}).`);
  }
  return {
    data: await response.bytes(),
    mediaType: response.headers.get("Content-Type") ?? undefined,
  };
}

/**
 * The order matters for a message that matches both patterns: the wrong model wins. Each hint
 * begins with a space because it is put right after the message, and an empty string adds nothing.
 */
function hintFor(message: string): string {
  if (wrongModelPattern.test(message)) return ` It should be a Google Veo model, ${example}`;
  return quotaPattern.test(message)
    ? " This is a Google Cloud billing/quota limit — enable billing and check your Veo quota in the Google Cloud console."
    : "";
}
