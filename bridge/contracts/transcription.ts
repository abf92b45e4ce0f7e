/*
 * Defines the one request that turns recorded audio into text, and checks size, file name and
 * request ID before the input counts as valid.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";

export const MAX_TRANSCRIPTION_AUDIO_BYTES = 10 * 1024 * 1024;

/**
 * Trimming comes before the length checks, so a name of three spaces becomes empty and fails
 * min(1). The name test refuses "a/b" and "..", but lets "a..b" pass, as dots only matter when
 * they are the whole name.
 */
export const transcriptionRequestSchema = z.object({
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
export type TranscriptionRequest = z.output<typeof transcriptionRequestSchema>;

/** Speech to text by the model gateway. The composer's dictation runs on the device instead. */
export const transcriptionContracts = {
  transcribeAudio: defineContract({
    channel: "pro:transcribe-audio",
    input: transcriptionRequestSchema,
    output: z.object({ text: z.string() }),
  }),
};
