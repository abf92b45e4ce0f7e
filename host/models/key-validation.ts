/*
 * Checks a provider's API key by asking a model one short question and reading the stream to its
 * end. The key is normalized, a model is built for the provider, and the call runs under a
 * timeout. Failures while building the model or streaming are classified as a rejected key, a rate
 * limit or an unfinished check, while a timeout gets its own message.
 */
import type { LanguageModelV4 } from "@ai-sdk/provider";
import {
  ErrorKind,
  errorMessage,
  isVelkrinStudioError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { normalizeApiKey } from "#bridge/shared/models/api-key.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettingsWithRemoteDefaults } from "#host/core/settings/index.ts";
import { OPENROUTER_FREE_MODEL } from "./catalog/built-in-models.ts";
import { fieldOf, httpStatusOf } from "./clients/error-fields.ts";
import { createProviderClient } from "./clients/provider-client.ts";
import { requireGatewayAccess } from "./gateway/access.ts";
import { createEngineProvider } from "./gateway/engine-provider.ts";
import { lengthOnlyTextOutput } from "./text-stream.ts";

const logger = createLogger("provider_api_key_validation");

/**
 * The keys of this table define which providers can be checked. One added here takes the
 * OpenRouter model name in createKeyCheckModel unless it gets a case of its own there.
 */
const KEY_CHECK_PROVIDER_LABELS = {
  google: "Google",
  openrouter: "OpenRouter",
  auto: "VelkrinStudio",
};
const KEY_CHECK_PROMPT = "What number is after four? Reply with only the number.";
const KEY_CHECK_TIMEOUT_MS = 20_000;
/**
 * Bounds the walk along "cause", which might otherwise never end if errors refer to each other in
 * a circle.
 */
const MAX_CAUSE_DEPTH = 5;

const authWords = /api key|unauthorized|unauthenticated|invalid.?key|permission denied|forbidden/i;
const rateLimitWords = /rate.?limit|too many requests/i;

type CheckedProvider = keyof typeof KEY_CHECK_PROVIDER_LABELS;

/** Makes the smallest possible model call with the key. Any completed answer proves it. */
export async function validateProviderApiKey(
  { provider, apiKey }: { provider: CheckedProvider; apiKey: string },
  timeoutMs = KEY_CHECK_TIMEOUT_MS,
): Promise<{ ok: true }> {
  const label = KEY_CHECK_PROVIDER_LABELS[provider];
  const key = normalizeApiKey(apiKey, label);
  // Tested after normalizing, so input of which nothing remains is refused before any request is
  // made.
  if (!key) throw new VelkrinStudioError("API Key cannot be empty.", ErrorKind.Validation);

  // Typed as returning never, so that catch(fail) below leaves the model's type as it is.
  const fail = (error: unknown): never => {
    throw classifyKeyCheckError(error, label);
  };
  // Only the provider's time is limited, and not that in which a slow machine loads its client.
  const { streamText } = await import("ai");
  const model = await createKeyCheckModel(provider, key).catch(fail);
  const abortSignal = AbortSignal.timeout(timeoutMs);
  try {
    const { stream } = streamText({
      model,
      prompt: KEY_CHECK_PROMPT,
      output: lengthOnlyTextOutput(),
      maxOutputTokens: 8,
      temperature: 0,
      maxRetries: 0,
      abortSignal,
      // Errors arrive as parts too; the default handler would print the whole request.
      onError: () => {},
    });
    // Reads on to the end even though the text is not used: a failure shows up as a part of the
    // stream, and nothing would throw it otherwise.
    for await (const part of stream) if (part.type === "error") throw part.error;
    // An aborted stream can end without an error part. Without this line a timeout would then
    // count as a valid key.
    abortSignal.throwIfAborted();
    return { ok: true };
  } catch (error) {
    // Once the time is up, whatever was thrown is put down to the timeout. Otherwise fail throws,
    // and the lines below are not reached.
    if (!abortSignal.aborted) fail(error);
    throw new VelkrinStudioError(
      `${label} did not respond while checking this API key. Please try again.`,
      ErrorKind.External,
    );
  }
}

async function createKeyCheckModel(id: CheckedProvider, key: string): Promise<LanguageModelV4> {
  if (id === "auto") {
    const gateway = await createEngineProvider({
      ...requireGatewayAccess(key),
      settings: await readSettingsWithRemoteDefaults(),
      velkrinStudioOptions: {
        enableLazyEdits: false,
        enableSmartFilesContext: false,
        enableWebSearch: false,
      },
    });
    return gateway.chatModel("velkrinStudio/auto", { providerId: "openai" });
  }
  // The settings passed here hold nothing but the key under test, in place of the stored settings.
  const { modelClient } = await createProviderClient(
    { provider: id, name: id === "google" ? "gemini-flash-latest" : OPENROUTER_FREE_MODEL },
    { providerSettings: { [id]: { apiKey: { value: key } } } },
    { id, name: KEY_CHECK_PROVIDER_LABELS[id], type: "cloud" },
  );
  return modelClient.model;
}

/** Tells a rejected key from a rate limit and from a check that did not complete. */
function classifyKeyCheckError(error: unknown, label: string): VelkrinStudioError {
  // Errors that already have a kind and a message for the user, such as those thrown while the
  // model is built, pass through unchanged.
  if (isVelkrinStudioError(error)) return error;
  const message = errorMessage(fieldOf(error, "message") ?? error);
  // A status found on the error or its causes comes first; the number at the start of the message
  // is the fallback.
  const status = findHttpStatus(error) ?? leadingHttpStatus(message);
  const isAuthError = authWords.test(message);
  logger.info(
    `Validation failed for ${label}: status=${status ?? "unknown"} authError=${isAuthError}`,
  );
  if (status === 401 || status === 403 || isAuthError) {
    return new VelkrinStudioError(
      `${label} rejected this API key. Try another API key or keep this one anyway.`,
      ErrorKind.Auth,
    );
  }
  if (status === 429 || rateLimitWords.test(message)) {
    return new VelkrinStudioError(
      `${label} rate limited the API key check. You can try again later or keep this key anyway.`,
      ErrorKind.RateLimited,
    );
  }
  return new VelkrinStudioError(
    `Morvint Studio could not verify this ${label} API key: ${message || "Unknown error"}`,
    ErrorKind.External,
  );
}

/**
 * Looks at the error itself and up to five nested causes, depth 0 to 5, and returns the status
 * nearest to the outside.
 */
function findHttpStatus(error: unknown, depth = 0): number | undefined {
  if (!error || depth > MAX_CAUSE_DEPTH) return undefined;
  return httpStatusOf(error) ?? findHttpStatus(fieldOf(error, "cause"), depth + 1);
}

function leadingHttpStatus(message: string): number | undefined {
  // "429 Too Many Requests" gives 429. "HTTP 429" and "4290 tokens" give nothing, since the number
  // must come first and have exactly three digits.
  const digits = /^\s*([45]\d\d)\b/.exec(message)?.[1];
  return digits ? Number(digits) : undefined;
}
