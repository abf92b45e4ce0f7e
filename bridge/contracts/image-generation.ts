/*
 * Declares how a window waits for an image generation to end and what it is told meanwhile. The
 * wait is a single request whose answer is one of several outcomes, told apart by `kind`; failure,
 * cancellation and refusal are therefore values to handle, not only success. Progress and results
 * for the user come as separate events, told apart by `type`. The records are strict, so an
 * unknown key is refused instead of dropped.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { imageGenerationResultSchema } from "#bridge/shared/machines/image-generation.ts";

/** Empty where the submission never became a job. */
const jobId = z.string();

/** How a submission ended. */
export const imageGenerationOutcomeSchema = z.discriminatedUnion(
  "kind",
  [
    z.strictObject({
      kind: z.literal("succeeded"),
      jobId,
      result: imageGenerationResultSchema,
    }),
    z.strictObject({
      kind: z.literal("failed"),
      jobId,
      message: z.string(),
      failureKind: z.enum(["provider", "unexpected"]),
    }),
    z.strictObject({ kind: z.literal("cancelled"), jobId }),
    z.strictObject({
      kind: z.literal("disposed"),
      jobId,
      cause: z.enum(["actor", "key", "machine", "host", "window-session", "app-deletion"]),
    }),
    z.strictObject({
      kind: z.literal("rejected"),
      jobId,
      reason: z.enum([
        "already-cancelling",
        "already-terminal",
        "duplicate-job",
        "job-id-conflict",
        "operation-id-conflict",
        "job-not-found",
        "stale-operation",
      ]),
    }),
  ],
  {
    // An Error has no `kind`, so the union refuses it, and this text says why. Undefined leaves
    // other input to Zod's own message: `{ kind: "x" }` gets the standard one.
    error: ({ input }) =>
      input instanceof Error
        ? "Error instances are not image-generation domain outcomes"
        : undefined,
  },
);
/**
 * Check `kind` before reading further: `result` exists only on "succeeded", and `message` only on
 * "failed".
 */
export type ImageGenerationOutcome = z.infer<typeof imageGenerationOutcomeSchema>;

/** The window's other jobs that still run. */
const pendingCount = z.int().nonnegative();

/** What the window that started a job tells its user. */
const imageGenerationPresentationSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("progress"), pendingCount }),
  z.strictObject({
    type: z.literal("succeeded"),
    result: imageGenerationResultSchema,
    pendingCount,
  }),
  z.strictObject({ type: z.literal("failed"), message: z.string(), pendingCount }),
]);
/**
 * There is no variant for a cancelled, disposed or rejected job; those endings appear only in the
 * outcome.
 */
export type ImageGenerationPresentation = z.infer<typeof imageGenerationPresentationSchema>;

export const imageGenerationContracts = {
  /** Resolves when the operation has ended, however long it takes. */
  waitForOperation: defineContract({
    channel: "image-generation:wait-for-operation",
    input: z.strictObject({ requestId: z.string().min(1) }),
    output: imageGenerationOutcomeSchema,
  }),
};

/**
 * The payload has no job id, so a listener cannot match it to a given `waitForOperation`.
 */
export const imageGenerationEvents = {
  presentation: defineEvent({
    channel: "image-generation:presentation",
    payload: imageGenerationPresentationSchema,
  }),
};
