/*
 * Describes the requests and events by which a test recording is started and stopped and its draft
 * kept or dropped. Requests run from caller to handler and are answered once; the events report
 * what happens in between or afterwards. An app id runs through both, and a draft id tells apart
 * the drafts of one app.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { appRefSchema, okSchema } from "./common.ts";
import {
  recordedTestDraftSchema,
  recordingAuthSetupSchema,
} from "#bridge/shared/recorder/records.ts";
import { testInfraErrorSchema, testIsolationSchema } from "./tests.ts";

/**
 * The app id, `isolation` and `auth` are required even when `infraError` is set, so a start that
 * failed must still fill them in. Check `infraError` before treating the answer as a running
 * recording; `warning` alone does not mean failure.
 */
const recordingStartResultSchema = z.object({
  appId: z.number(),
  isolation: testIsolationSchema,
  auth: recordingAuthSetupSchema,
  /** Goes with every message of the window to the recorder in the previewed page. */
  authBootstrapToken: z.uuid().optional(),
  sessionId: z.string().optional(),
  /** For the user; the recording goes on. */
  warning: z.string().optional(),
  /** Nothing was started. */
  infraError: testInfraErrorSchema.optional(),
});
export type RecordingStartResult = z.infer<typeof recordingStartResultSchema>;

/**
 * `sessionId` is optional here as in the start result, so a listener cannot rely on it to match an
 * end to its start; `appId` is present in both.
 */
const recordingEndedEventSchema = z.object({
  appId: z.number(),
  sessionId: z.string().optional(),
  reason: z.enum(["stopped", "app-stopped", "error", "timed-out"]),
  message: z.string().optional(),
});
export type RecordingEndedEvent = z.infer<typeof recordingEndedEventSchema>;

/**
 * No request here names scopes to invalidate.
 */
export const recordingContracts = {
  startRecording: defineContract({
    channel: "recording:start",
    input: appRefSchema,
    output: recordingStartResultSchema,
  }),
  stopRecording: defineContract({
    channel: "recording:stop",
    input: appRefSchema,
    output: okSchema,
  }),
  saveRecordedTestDraft: defineContract({
    channel: "recording:save-draft",
    input: z.object({ appId: z.number(), draft: recordedTestDraftSchema }),
    output: okSchema,
  }),
  discardRecordedTestDraft: defineContract({
    channel: "recording:discard-draft",
    /** With an id, only the draft of that id. */
    input: z.object({ appId: z.number(), draftId: z.string().optional() }),
    output: okSchema,
  }),
};

/**
 * A draft's changes are told by both ids.
 */
export const recordingEvents = {
  draftNamed: defineEvent({
    channel: "recording:draft-named",
    payload: z.object({ appId: z.number(), draftId: z.string(), testName: z.string() }),
  }),
  setupProgress: defineEvent({
    channel: "recording:setup-progress",
    payload: z.object({ appId: z.number(), message: z.string() }),
  }),
  ended: defineEvent({ channel: "recording:ended", payload: recordingEndedEventSchema }),
  /** The draft has become the spec at this path. */
  draftConsumed: defineEvent({
    channel: "recording:draft-consumed",
    payload: z.object({ appId: z.number(), draftId: z.string(), specPath: z.string() }),
  }),
};
