import { extname } from "node:path";
import { z } from "zod";
import { createLoggedContractHandler } from "#bridge/host/registrar.ts";
import { defineContract } from "#bridge/shared/contract.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { extraProviderOptions } from "../clients/common-options.ts";
import {
  findGatewayKey,
  type GatewayAccess,
  REQUEST_ID_HEADER,
  requireGatewayAccess,
} from "./access.ts";

const logger = createLogger("llm_engine_provider");

export const MAX_TRANSCRIPTION_AUDIO_BYTES = 10 * 1024 * 1024;

const audioTypes: Readonly<Record<string, string>> = {
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".m4a": "audio/mp4",
};

const transcriptionRequestSchema = z.object({
  audioData: z
    .instanceof(Uint8Array)
    .refine(({ length }) => length > 0, "Audio data cannot be empty")
    .refine(
      ({ length }) => length <= MAX_TRANSCRIPTION_AUDIO_BYTES,
      `Audio data cannot exceed ${MAX_TRANSCRIPTION_AUDIO_BYTES} bytes`,
    ),
  filename: z
    .string()
    .trim()
    .min(1)
    .max(255)
    .refine(
      (name) => !/[/\\]|^\.\.?$/.test(name),
      "Filename must not contain path separators or traversal segments",
    ),
  /** Travels in a header. */
  requestId: z
    .string()
    .trim()
    .min(1)
    .max(128)
    .regex(/^[\w.:-]*$/, "Request ID contains invalid characters"),
});
type TranscriptionRequest = z.output<typeof transcriptionRequestSchema>;

/** Windows dictate on the device, so neither the bridge nor the subsystem lists this channel. */
export const transcriptionContracts = {
  transcribeAudio: defineContract({
    channel: "pro:transcribe-audio",
    input: transcriptionRequestSchema,
    output: z.object({ text: z.string() }),
  }),
};

export function registerTranscriptionHandler(): void {
  const register = createLoggedContractHandler("transcription_handler");
  register(transcriptionContracts.transcribeAudio, async (_event, request) => ({
    text: await transcribeWithEngine(request, requireGatewayAccess(findGatewayKey(readSettings()))),
  }));
}

function assertValidTranscriptionRequest(request: TranscriptionRequest): void {
  const messages = {
    audioData: `Audio data must be between 1 and ${MAX_TRANSCRIPTION_AUDIO_BYTES} bytes`,
    filename: "Invalid audio filename",
    requestId: "Invalid transcription request ID",
  };
  for (const field of ["audioData", "filename", "requestId"] as const) {
    if (!transcriptionRequestSchema.shape[field].safeParse(request[field]).success)
      throw new VelkrinStudioError(messages[field], ErrorKind.Validation);
  }
}

async function transcribeWithEngine(
  request: TranscriptionRequest,
  { apiKey, baseURL }: GatewayAccess,
): Promise<string> {
  assertValidTranscriptionRequest(request);
  const { audioData, filename, requestId } = request;
  logger.info("transcribing with velkrin-studio engine with baseURL", baseURL);
  const body = new FormData();
  const type = audioTypes[extname(filename)] ?? "audio/webm";
  body.set("file", new File([audioData], filename, { type }));
  body.set("model", "velkrinStudio/transcribe");
  const response = await extraProviderOptions(apiKey).fetch(`${baseURL}/audio/transcriptions`, {
    method: "POST",
    headers: { Authorization: `Bearer ${apiKey}`, [REQUEST_ID_HEADER]: requestId },
    body,
  });
  if (!response.ok) {
    throw new VelkrinStudioError(
      `VelkrinStudio Engine transcription failed: ${response.status} ${response.statusText} - ${await response.text()}`,
      ErrorKind.External,
    );
  }
  return z.object({ text: z.string() }).parse(await response.json()).text;
}
