/*
 * Obtains the bytes of one image for a prompt. The selected model is asked directly; without one,
 * the request goes to the gateway with the user's key. Both ways yield the same shape, either
 * base64 data or a URL, and a URL is then downloaded over HTTPS. The caller's signal accompanies
 * each request, and cancellations, timeouts and refusals become errors that the job can report.
 */
import { z } from "zod";
import {
  ErrorKind,
  externalError,
  isVelkrinStudioError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import {
  findGatewayKey,
  REQUEST_ID_HEADER,
  requireGatewayAccess,
} from "#host/models/gateway/access.ts";
import { generateImageWithModel } from "#host/models/media/image-model.ts";
import { throwIfImageGenerationAborted } from "./cancellation.ts";

const logger = createLogger("image_generation_service");

/**
 * Applies to the generation and to the download separately, so a job that needs both can take up
 * to four minutes.
 */
const timeLimitMs = 120_000;
/**
 * 50 MiB, for decoded as well as downloaded images.
 */
const maxImageBytes = 50 * 1024 * 1024;

/**
 * Either field may be absent or null. If both are filled, `fetchImage` takes the base64 data and
 * downloads nothing.
 */
const imageSchema = z.object({ url: z.string().nullish(), b64_json: z.string().nullish() });
const engineResponseSchema = z.object({ created: z.number(), data: z.array(imageSchema) });
type ImageData = z.infer<typeof imageSchema>;

interface ImageRequest {
  requestId: string;
  prompt: string;
  signal: AbortSignal;
}

const tooLarge = (how: string) =>
  new VelkrinStudioError(`${how} image exceeds maximum allowed size`, ErrorKind.Validation);

/** One image from the model that the user chose, or else from the gateway. */
export async function fetchImage(request: ImageRequest): Promise<Buffer> {
  const image = await generate(request);
  if (image?.b64_json) {
    // The size follows from the length of the text, so an oversized image is refused before memory
    // is set aside for its bytes.
    if (Buffer.byteLength(image.b64_json, "base64") > maxImageBytes) throw tooLarge("Decoded");
    return Buffer.from(image.b64_json, "base64");
  }
  if (image?.url) return download(image.url, request.signal);
  throw externalError("No image data returned from generation service");
}

async function generate(request: ImageRequest): Promise<ImageData | undefined> {
  const settings = readSettings();
  const model = settings.selectedImageModel;
  // The limit covers the whole response, since the deletion of any app waits for every job.
  const signal = AbortSignal.any([request.signal, AbortSignal.timeout(timeLimitMs)]);
  try {
    if (!model) return await generateViaEngine({ ...request, signal }, findGatewayKey(settings));
    const { base64 } = await generateImageWithModel(model, settings, request.prompt, signal);
    return { b64_json: base64 };
  } catch (error) {
    // Asks the caller's own signal first. The combined signal is aborted in both cases and
    // couldn't tell a cancellation from a timeout.
    throwIfImageGenerationAborted(request.signal);
    throw signal.aborted
      ? externalError("Image generation timed out. Please try again.", error)
      : error;
  }
}

async function generateViaEngine(
  { requestId, prompt, signal }: ImageRequest,
  key: string | undefined,
): Promise<ImageData | undefined> {
  if (!key) {
    throw new VelkrinStudioError(
      "Choose an image model in the image generator, or add a VelkrinStudio API key in Settings.",
      ErrorKind.Auth,
    );
  }
  const { apiKey, baseURL } = requireGatewayAccess(key);
  const response = await fetch(`${baseURL}/images/generations`, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      Authorization: `Bearer ${apiKey}`,
      [REQUEST_ID_HEADER]: requestId,
    },
    body: JSON.stringify({ prompt, model: "velkrinStudio/image-gen" }),
    signal,
  }).catch((error: unknown) => {
    // An aborted request ends up here too. That does no harm, since `generate` looks at the
    // signals and not at this error to recognise a cancellation or a timeout.
    throw externalError("Failed to connect to image generation service.", error);
  });
  const { ok, status } = response;
  if (!ok) {
    logger.error(`Image generation API error: HTTP ${status} (request: ${requestId})`);
    throw await refusal(response, `Image generation failed (HTTP ${status}). Please try again.`);
  }
  const body = engineResponseSchema.safeParse(await response.json());
  // An empty list gives undefined, which `fetchImage` reports as missing image data.
  if (body.success) return body.data.data[0];
  logger.error("Invalid image generation response:", body.error.message);
  throw externalError("Invalid response from image generation service");
}

async function download(url: string, jobSignal: AbortSignal): Promise<Buffer> {
  // Text that isn't a valid URL parses to null and gets the same error as a wrong protocol.
  if (URL.parse(url)?.protocol !== "https:") throw externalError("Image URL must use HTTPS");
  const signal = AbortSignal.any([jobSignal, AbortSignal.timeout(timeLimitMs)]);
  try {
    const response = await fetch(url, { signal });
    const { ok, status, statusText } = response;
    if (!ok) throw await refusal(response, `Failed to download image: ${status} ${statusText}`);
    return await readWithinLimit(response);
  } catch (error) {
    throwIfImageGenerationAborted(jobSignal);
    if (signal.aborted) throw externalError("Image download timed out. Please try again.", error);
    // Refusals and oversized images already have a fitting message and kind; wrapping them would
    // hide both.
    if (isVelkrinStudioError(error)) throw error;
    throw externalError("Failed to download generated image.", error);
  }
}

/**
 * Counts the bytes as they arrive, so the limit holds without a declared length and for a stream
 * that never ends. Throwing leaves the loop, which also cancels the stream. A response without a
 * body gives an empty buffer.
 */
async function readWithinLimit({ body }: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > maxImageBytes) throw tooLarge("Downloaded");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/**
 * Statuses that aren't listed, such as 500, count as `External`.
 */
const statusKinds: Readonly<Record<number, ErrorKind>> = {
  401: ErrorKind.Auth,
  403: ErrorKind.Auth,
  429: ErrorKind.RateLimited,
};

async function refusal({ body, status }: Response, message: string): Promise<VelkrinStudioError> {
  // The body is never read, so it is cancelled to free the connection.
  await body?.cancel();
  return new VelkrinStudioError(message, statusKinds[status] ?? ErrorKind.External);
}
