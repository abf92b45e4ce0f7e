/*
 * Checks the image generation transition as a pure function, without a host or a service. Both
 * tables start from an empty state with one submitted job and apply a list of events to it. The
 * first table expects the last event to be ignored for a given reason. The second expects it to
 * end the job, with the outcome for the waiting request and a scheduled prune.
 */
import { expect, test } from "vitest";
import type { ImageGenerationEvent as Event, SubmitEvent } from "./state.ts";
import { imageGenerationTransition, invocationRefOf } from "./transition.ts";

const submit: SubmitEvent = {
  type: "SUBMIT",
  requestId: "request",
  operationId: "run",
  job: {
    id: "fox",
    startedAt: 1,
    prompt: "a fox",
    themeMode: "plain",
    targetAppId: 1,
    targetAppName: "Shop",
  },
};
const jobId = "fox";
/**
 * Built by the code under test, so the events below match the reference that the submission stores
 * in the job.
 */
const invocationRef = invocationRefOf(submit);
const result = { fileName: "fox.png", appId: 1, appName: "Shop" };
const cancel: Event = { type: "CANCEL_REQUESTED", jobId, activeInvocationRef: invocationRef };
const succeed: Event = { type: "JOB_SUCCEEDED", jobId, invocationRef, result };
const fail = (kind: "user_cancelled" | "provider" | "unexpected"): Event => ({
  type: "JOB_FAILED",
  jobId,
  invocationRef,
  kind,
  message: "No",
});
const prune: Event = { type: "PRUNE_JOB", jobId };

/**
 * Returns the result of the last event alone; the earlier ones contribute just their state. With
 * no events it would be the result of the submission.
 */
const afterSubmit = (events: Event[]) =>
  events.reduce(
    ({ state }, event) => imageGenerationTransition(state, event),
    imageGenerationTransition({ jobs: [] }, submit),
  );

// The resubmission with a new request id is still a duplicate, because the request id isn't part
// of the job's specification; an added source is. After the deletion of app 1 starts, its job
// stays listed without an invocation, so the success is stale rather than not found. The second
// prune finds nothing, as the first removed the job.
test.each<[string, Event[]]>([
  ["duplicate-job", [{ ...submit, requestId: "again" }]],
  ["job-id-conflict", [{ ...submit, job: { ...submit.job, source: "chat" } }]],
  ["operation-id-conflict", [{ ...submit, job: { ...submit.job, id: "other" } }]],
  ["already-cancelling", [cancel, cancel]],
  ["stale-operation", [prune]],
  ["stale-operation", [{ type: "APP_DELETION_STARTED", appId: 1 }, succeed]],
  ["stale-operation", [{ ...cancel, activeInvocationRef: { ...invocationRef, operationId: "x" } }]],
  ["job-not-found", [{ type: "APP_DELETED", appId: 2 }]],
  ["job-not-found", [succeed, prune, prune]],
])("an event is ignored as %s (%#)", (reason, events) => {
  expect(afterSubmit(events)).toMatchObject({ kind: "ignored", reason });
});

// The same "user_cancelled" failure gives two results: "cancelled" after a cancel request, and an
// error of kind "provider" without one.
test.each<[string, Event[], object, object]>([
  ["succeeds", [succeed], { status: "success", lateAfterCancel: false }, { kind: "succeeded" }],
  ["succeeds late", [cancel, succeed], { lateAfterCancel: true }, { kind: "succeeded", result }],
  [
    "is cancelled",
    [cancel, fail("user_cancelled")],
    { status: "cancelled" },
    { kind: "cancelled" },
  ],
  ["is aborted unasked", [fail("user_cancelled")], { error: "No" }, { failureKind: "provider" }],
  ["fails", [cancel, fail("unexpected")], { status: "error" }, { failureKind: "unexpected" }],
])("a job that %s ends its operation and is pruned later", (_, events, job, outcome) => {
  expect(afterSubmit(events)).toMatchObject({
    state: { jobs: [{ ...job, activeInvocationRef: null }] },
    commands: expect.arrayContaining([{ type: "SchedulePrune", jobId }]),
    outcomes: [{ requestId: "request", invocationRef, outcome }],
  });
});
