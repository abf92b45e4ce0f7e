/*
 * Turns uploaded audio into text through the gateway's transcription endpoint. The registered
 * handler looks up the gateway key and address at each request and hands them to
 * transcribeWithEngine, which validates the request, wraps the audio in a multipart form, posts it
 * and returns the text of the reply. Failures leave as exceptions, so a result always carries
 * text.
 */
import { extname } from "node:path";
import { z } from "zod";
import {
  MAX_TRANSCRIPTION_AUDIO_BYTES,
  transcriptionContracts,
  type TranscriptionRequest,
  transcriptionRequestSchema,
} from "#bridge/contracts/transcription.ts";
import { createLoggedContractHandler } from "#bridge/host/registrar.ts";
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

const audioTypes: Readonly<Record<string, string>> = {
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".m4a": "audio/mp4",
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
  // Checks the fields in this order and throws at the first bad one, so a request with bad audio
  // and a bad filename reports the audio.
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
  // "memo.mp3" gives ".mp3" and thus "audio/mpeg"; a name without an extension, or with one that
  // is not in the table, falls back to WebM.
  const type = audioTypes[extname(filename)] ?? "audio/webm";
  body.set("file", new File([audioData], filename, { type }));
  body.set("model", "velkrinStudio/transcribe");
  // Content-Type is left out on purpose: fetch derives it from the form, together with the
  // boundary that separates the parts.
  const response = await extraProviderOptions(apiKey).fetch(`${baseURL}/audio/transcriptions`, {
    method: "POST",
    headers: { Authorization: `Bearer ${apiKey}`, [REQUEST_ID_HEADER]: requestId },
    body,
  });
  // fetch also resolves on an HTTP error status, so without this check an error body would go on
  // to the parser below.
  if (!response.ok) {
    throw new VelkrinStudioError(
      `VelkrinStudio Engine transcription failed: ${response.status} ${response.statusText} - ${await response.text()}`,
      ErrorKind.External,
    );
  }
  // A reply without a string in "text" throws here instead of handing undefined to the caller.
  return z.object({ text: z.string() }).parse(await response.json()).text;
}
