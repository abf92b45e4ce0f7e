/*
 * Defines the data that passes through the image generation machine. Events go into the
 * transition, which returns the next state, commands for side effects and outcomes for waiting
 * requests. Events about a run and the commands that start or cancel it carry a job id together
 * with an invocation reference, so a late answer can be told from a current one.
 */
import type { ImageGenerationOutcome } from "#bridge/contracts/image-generation.ts";
import type {
  ImageGenerationIntent,
  ImageGenerationInvocationRef,
  ImageGenerationJob,
  ImageGenerationJobSpec,
  ImageGenerationResult,
  ImageGenerationWindowTypes,
} from "#bridge/shared/machines/image-generation.ts";
import type { OperationOutcome } from "#host/machines/tracked-operation.ts";

/** The jobs in the order of their submission, as windows see them: they hold no paths. */
export interface ImageGenerationState {
  jobs: readonly ImageGenerationJob[];
}

/**
 * A job in "cancelling" still counts as running, because its generation may yet succeed or fail.
 */
export const isTerminalJob = ({ status }: ImageGenerationJob): boolean =>
  status !== "pending" && status !== "cancelling";

interface Invocation {
  jobId: string;
  invocationRef: ImageGenerationInvocationRef;
}

export type SubmitEvent = Extract<ImageGenerationIntent, { type: "SUBMIT" }> & {
  /** Added by the host. */
  initiatorWindowSessionId?: string;
};

/**
 * The kind tells how the run ended, not who asked for it: "user_cancelled" also arrives for a
 * time-out, and the transition decides by the job's status.
 */
export interface JobFailure {
  message: string;
  kind: "user_cancelled" | "provider" | "unexpected";
}

export type ImageGenerationEvent =
  | SubmitEvent
  | Extract<ImageGenerationIntent, { type: "CANCEL_REQUESTED" }>
  | ({ type: "JOB_SUCCEEDED"; result: ImageGenerationResult } & Invocation)
  | ({ type: "JOB_FAILED" } & JobFailure & Invocation)
  | ({ type: "CANCEL_CONFIRMED" } & Invocation)
  | { type: "PRUNE_JOB"; jobId: string }
  | { type: "APP_DELETION_STARTED"; appId: number }
  | { type: "APP_DELETED"; appId: number };

/**
 * The part of a job that the generation needs. The app is given by id, so its folder is looked up
 * when the work is done.
 */
export type GenerationParams = Pick<ImageGenerationJobSpec, "prompt" | "themeMode" | "targetAppId">;

export type GenerateImageCommand = { type: "GenerateImage"; params: GenerationParams } & Invocation;

export type ImageGenerationCommand =
  | GenerateImageCommand
  | { type: "RecordInitiator"; jobId: string; windowSessionId: string }
  | ({ type: "RequestCancel" } & Invocation)
  | { type: "Present"; jobId: string }
  | { type: "SchedulePrune"; jobId: string }
  | { type: "InvalidateMediaQueries" };

/**
 * Binds the types above into the one bundle by which the transition and the remote contract are
 * typed.
 */
export interface ImageGenerationTypes extends ImageGenerationWindowTypes {
  state: ImageGenerationState;
  event: ImageGenerationEvent;
  command: ImageGenerationCommand;
  outcome: OperationOutcome<ImageGenerationOutcome>;
}
