/*
 * Decides how the list of jobs changes with each event, without doing any of the work itself. A
 * submission adds a pending job and asks for its generation; later events must carry the reference
 * of that run to be accepted. Ending a job clears its reference, settles the request and schedules
 * the removal of the job. Deleting an app goes through two events: the first cancels its running
 * jobs, the second removes its jobs from the list. Events that don't apply are ignored with a
 * reason.
 */
import type { ImageGenerationOutcome } from "#bridge/contracts/image-generation.ts";
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  type ImageGenerationInvocationRef,
  type ImageGenerationJob,
  imageGenerationJobSpecSchema,
} from "#bridge/shared/machines/image-generation.ts";
import {
  appliedTransition,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import {
  type ImageGenerationCommand as Command,
  type ImageGenerationEvent as Event,
  type ImageGenerationState as State,
  type ImageGenerationTypes,
  isTerminalJob,
  type SubmitEvent,
} from "./state.ts";

type Result = TransitionResult<State, Command, ImageGenerationTypes["outcome"]>;
type InvocationEvent = Extract<
  Event,
  { type: "CANCEL_REQUESTED" | "CANCEL_CONFIRMED" | "JOB_SUCCEEDED" | "JOB_FAILED" }
>;

/** The reasons also reach windows, in the outcome "rejected". */
export type IgnoreReason = Extract<ImageGenerationOutcome, { kind: "rejected" }>["reason"];
const ignore = (state: State, reason: IgnoreReason): Result => ignoredTransition(state, reason);

export function imageGenerationTransition(state: State, event: Event): Result {
  switch (event.type) {
    case "SUBMIT":
      return submit(state, event);
    case "APP_DELETION_STARTED":
      return cancelJobsOfApp(state, event.appId);
    case "APP_DELETED":
      return removeJobsOfApp(state, event.appId);
    case "PRUNE_JOB":
      return prune(state, event.jobId);
    default:
      return advanceJob(state, event);
  }
}

/**
 * Job "fox" submitted with operation "run" gets the entity key "fox" and the operation id "run".
 * Both the submission and the registry's ticket use this function, so their references agree.
 */
export function invocationRefOf({ job, operationId }: SubmitEvent): ImageGenerationInvocationRef {
  return { kind: "image-generation", entityKey: job.id, operationId };
}

/**
 * Taken from the schema, so a field added there takes part in the comparison of resubmitted jobs
 * without a change here.
 */
const specFields = imageGenerationJobSpecSchema.keyof().options;

function submit(state: State, event: SubmitEvent): Result {
  const { job, requestId, operationId, initiatorWindowSessionId: windowSessionId } = event;
  // Ended jobs count too until they are pruned, so a repeated submission doesn't pay for a second
  // image in that time.
  const known = state.jobs.find(({ id }) => id === job.id);
  if (known) {
    const isSame = specFields.every((field) => known[field] === job[field]);
    return ignore(state, isSame ? "duplicate-job" : "job-id-conflict");
  }
  // Ended jobs have no reference, so this compares with running jobs alone.
  if (state.jobs.some((other) => other.activeInvocationRef?.operationId === operationId))
    return ignore(state, "operation-id-conflict");

  const { id: jobId, prompt, themeMode, targetAppId } = job;
  const invocationRef = invocationRefOf(event);
  const added: ImageGenerationJob = {
    ...job,
    requestId,
    status: "pending",
    activeInvocationRef: invocationRef,
  };
  // RecordInitiator stands before Present, because the presenter sends nothing for a job whose
  // window it doesn't know. Without a window session the job runs all the same.
  return appliedTransition({ jobs: [...state.jobs, added] }, [
    ...(windowSessionId ? [{ type: "RecordInitiator", jobId, windowSessionId } as const] : []),
    { type: "GenerateImage", jobId, invocationRef, params: { prompt, themeMode, targetAppId } },
    { type: "Present", jobId },
  ]);
}

function advanceJob(state: State, event: InvocationEvent): Result {
  const { jobId } = event;
  const job = state.jobs.find(({ id }) => id === jobId);
  if (!job) return ignore(state, "job-not-found");
  const invocationRef =
    event.type === "CANCEL_REQUESTED" ? event.activeInvocationRef : event.invocationRef;
  // A job that has ended has no invocation, so this refuses its late events too.
  if (!job.activeInvocationRef || !isSameInvocationRef(job.activeInvocationRef, invocationRef))
    return ignore(state, "stale-operation");

  const isCancelling = job.status === "cancelling";
  // Replaces the one job by object identity and keeps the order of the others. The state passed in
  // isn't modified.
  const changed = (change: Partial<ImageGenerationJob>): State => ({
    jobs: state.jobs.map((other) => (other === job ? { ...job, ...change } : other)),
  });
  // The common end of success, failure and cancellation. Clearing the reference makes a second end
  // impossible, so a request gets one outcome from here. The job itself stays in the list until
  // PRUNE_JOB, so that its final status can still be shown.
  const end = (
    change: Partial<ImageGenerationJob>,
    outcome: ImageGenerationOutcome,
    commands: Command[] = [],
  ): Result =>
    appliedTransition(
      changed({ ...change, activeInvocationRef: null }),
      [...commands, { type: "SchedulePrune", jobId }, { type: "Present", jobId }],
      [{ requestId: job.requestId, invocationRef, outcome }],
    );

  switch (event.type) {
    case "CANCEL_REQUESTED":
      // Cancelling keeps the reference, so a second request gets past the check above and has to
      // be stopped here.
      if (isCancelling) return ignore(state, "already-cancelling");
      return appliedTransition(changed({ status: "cancelling" }), [
        { type: "RequestCancel", jobId, invocationRef },
        { type: "Present", jobId },
      ]);
    // The confirmation changes nothing: the job stays in "cancelling" until its success or failure
    // arrives, or its app is deleted.
    case "CANCEL_CONFIRMED":
      return appliedTransition(state);
    case "JOB_SUCCEEDED": {
      const { result } = event;
      // A success may overtake a cancel request. The image exists then, so the job and the outcome
      // say so, while lateAfterCancel keeps the presenter from announcing it as a success.
      return end(
        { status: "success", result, lateAfterCancel: isCancelling },
        { kind: "succeeded", jobId, result },
        [{ type: "InvalidateMediaQueries" }],
      );
    }
    default: {
      const { kind, message } = event;
      // A time-out arrives as a cancellation that nobody asked for, and is an error.
      if (isCancelling && kind === "user_cancelled")
        return end({ status: "cancelled" }, { kind: "cancelled", jobId });
      // Reached with "user_cancelled" when no cancel was requested; it is then reported as
      // "provider", since the outcome distinguishes two kinds here.
      const failureKind = kind === "unexpected" ? kind : "provider";
      return end(
        { status: "error", error: message },
        { kind: "failed", jobId, message, failureKind },
      );
    }
  }
}

function prune(state: State, jobId: string): Result {
  const job = state.jobs.find(({ id }) => id === jobId);
  if (!job) return ignore(state, "job-not-found");
  // A running job must stay, or the end of its generation would find no job and its request would
  // get no outcome from here.
  if (!isTerminalJob(job)) return ignore(state, "stale-operation");
  return appliedTransition({ jobs: state.jobs.filter((other) => other !== job) });
}

function cancelJobsOfApp(state: State, appId: number): Result {
  // Jobs that have ended keep their status, and with none running the event is ignored.
  const running = state.jobs.filter((job) => job.targetAppId === appId && !isTerminalJob(job));
  if (running.length === 0) return ignore(state, "job-not-found");
  const jobs = state.jobs.map((job): ImageGenerationJob =>
    running.includes(job) ? { ...job, status: "cancelled", activeInvocationRef: null } : job,
  );
  // Passes the jobs as they were before the change, because the new ones have lost the references
  // needed to cancel them.
  return abandon(running, { jobs });
}

function removeJobsOfApp(state: State, appId: number): Result {
  // Ended jobs are removed as well. They have no reference, so abandoning them yields neither a
  // command nor an outcome. Jobs already cancelled when the deletion started are likewise not
  // settled twice.
  const removed = state.jobs.filter((job) => job.targetAppId === appId);
  if (removed.length === 0) return ignore(state, "job-not-found");
  return abandon(removed, { jobs: state.jobs.filter((job) => job.targetAppId !== appId) });
}

/** Stops those of the jobs that still run, because their app goes. */
function abandon(jobs: readonly ImageGenerationJob[], next: State): Result {
  const running = jobs.flatMap(({ id: jobId, requestId, activeInvocationRef: invocationRef }) =>
    invocationRef ? { jobId, requestId, invocationRef } : [],
  );
  // Each running job gives one cancel command and one "disposed" outcome. The request is settled
  // at once and doesn't wait for the generation to stop.
  return appliedTransition(
    next,
    running.map(({ jobId, invocationRef }) => ({ type: "RequestCancel", jobId, invocationRef })),
    running.map(({ jobId, ...operation }) => ({
      ...operation,
      outcome: { kind: "disposed", jobId, cause: "app-deletion" },
    })),
  );
}
