import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { appRunInvocationRefSchema } from "./app.ts";
import { chatStreamInvocationRefSchema } from "#bridge/shared/chat-turns/request.ts";
import { appRefSchema } from "./common.ts";
import { sessionDebugBundleSchema } from "./debug-bundle.ts";

/** One entry of an app's log. */
export const appLogEntrySchema = z.object({
  level: z.enum(["info", "warn", "error"]),
  type: z.enum(["server", "client", "edge-function", "network-requests"]),
  message: z.string(),
  /** Milliseconds since the epoch. */
  timestamp: z.number(),
  sourceName: z.string().optional(),
  appId: z.number(),
});
export type AppLogEntry = z.infer<typeof appLogEntrySchema>;

const envVarSchema = z.object({ key: z.string(), value: z.string() });
export type EnvVar = z.infer<typeof envVarSchema>;

/** `from` is the key to replace or remove, `to` the variable to put there or to add. */
const envVarChangeSchema = z.object({ from: z.string().optional(), to: envVarSchema.optional() });
export type EnvVarChange = z.infer<typeof envVarChangeSchema>;

/** What a type check of an app found. */
export const problemReportSchema = z.object({
  problems: z.array(
    z.object({
      file: z.string(),
      line: z.number(),
      column: z.number(),
      message: z.string(),
      code: z.number(),
      snippet: z.string(),
    }),
  ),
  outcome: z.enum(["passed", "errors", "incomplete"]).optional(),
  /** Files that only another program can check, which comes with the project. */
  unread: z.array(z.object({ files: z.string(), checker: z.string() })).optional(),
});
export type ProblemReport = z.infer<typeof problemReportSchema>;

/** One line or event of a running app. */
const appOutputEventSchema = z.object({
  type: z.enum([
    "stdout",
    "stderr",
    "input-requested",
    "client-error",
    "info",
    "package-manager-warning",
    "sync-error",
    "sync-recovered",
    "app-exit",
    "agent-lifecycle-started",
    "agent-lifecycle-succeeded",
    "agent-lifecycle-failed",
  ]),
  message: z.string(),
  appId: z.number(),
  invocationRef: appRunInvocationRefSchema.optional(),
  /** With "package-manager-warning". */
  warningKind: z.enum(["release-age", "pnpm-migration"]).optional(),
  timestamp: z.number().optional(),
  /** With "app-exit", as `signal`. */
  exitCode: z.number().nullish(),
  signal: z.string().nullish(),
  lifecycleRequestId: z.string().optional(),
  lifecycleOperation: z.enum(["restart", "rebuild"]).optional(),
  lifecycleRuntimeMayBeLive: z.boolean().optional(),
});
export type AppOutputEvent = z.infer<typeof appOutputEventSchema>;

const deepLinkReceivedMessageSchema = z.object({
  type: z.string(),
  payload: z.unknown().optional(),
});
export type DeepLinkReceivedMessage = z.infer<typeof deepLinkReceivedMessageSchema>;

const errorToastMessageSchema = z.object({
  message: z.string(),
  action: z.object({ label: z.string(), url: z.string() }).optional(),
});
export type ErrorToastMessage = z.infer<typeof errorToastMessageSchema>;

export const miscContracts = {
  quaysideMigrateCreate: defineContract({
    channel: "quayside:migrate-create",
    input: appRefSchema,
    output: z.object({ output: z.string() }),
  }),
  /** The variables that may hold a model provider's key, masked; one that is not set has no value. */
  getEnvVars: defineContract({
    channel: "get-env-vars",
    input: z.void(),
    output: z.record(z.string(), z.string().optional()),
  }),
  /** The names of the variables in the app's `.env.local`, in their order. */
  getAppEnvVars: defineContract({
    channel: "get-app-env-vars",
    input: appRefSchema,
    output: z.array(z.string()),
  }),
  /** The value of one, for the field that shows or edits it. */
  revealAppEnvVar: defineContract({
    channel: "reveal-app-env-var",
    input: appRefSchema.extend({ key: z.string() }),
    output: z.string(),
  }),
  changeAppEnvVars: defineContract({
    channel: "change-app-env-vars",
    input: appRefSchema.extend({ changes: z.array(envVarChangeSchema) }),
    output: z.void(),
    // The first one makes the file.
    invalidates: ({ appId }) => [{ family: "app", appId }],
  }),
  /** What helps to find a fault in one chat. */
  getSessionDebugBundle: defineContract({
    channel: "get-session-debug-bundle",
    input: z.number(),
    output: sessionDebugBundleSchema,
  }),
  addLog: defineContract({ channel: "add-log", input: appLogEntrySchema, output: z.void() }),
  clearLogs: defineContract({ channel: "clear-logs", input: appRefSchema, output: z.void() }),
  /** From now on the calling window can show error toasts. */
  rendererErrorToastReady: defineContract({
    channel: "renderer:error-toast-ready",
    input: z.void(),
    output: z.void(),
  }),
  checkProblems: defineContract({
    channel: "check-problems",
    input: appRefSchema,
    output: problemReportSchema,
  }),
  addDependency: defineContract({
    channel: "chat:add-dep",
    input: z.object({ chatId: z.number(), packages: z.array(z.string()) }),
    output: z.void(),
  }),
};

export const miscEvents = {
  appOutput: defineEvent({ channel: "app:output", payload: appOutputEventSchema }),
  appOutputBatch: defineEvent({
    channel: "app:output-batch",
    payload: z.array(appOutputEventSchema),
  }),
  deepLinkReceived: defineEvent({
    channel: "deep-link-received",
    payload: deepLinkReceivedMessageSchema,
  }),
  chatStreamStart: defineEvent({
    channel: "chat:stream:start",
    payload: z.object({
      chatId: z.number(),
      invocationRef: chatStreamInvocationRefSchema.optional(),
      streamId: z.number().optional(),
    }),
  }),
  chatStreamEnd: defineEvent({
    channel: "chat:stream:end",
    payload: z.object({ chatId: z.number() }),
  }),
  chatCompactionComplete: defineEvent({
    channel: "chat:compaction:complete",
    /** The path is relative to the app's folder. */
    payload: z.object({ chatId: z.number(), backupPath: z.string() }),
  }),
  /** What an app's operations wait for, in a sentence; null once they go on. */
  appWaiting: defineEvent({
    channel: "app:waiting",
    payload: z.object({
      appId: z.number(),
      message: z.string().nullable(),
      /** Whether stopping the app's server ends the wait. */
      endsWithServer: z.boolean().optional(),
    }),
  }),
  errorToast: defineEvent({ channel: "toast:error", payload: errorToastMessageSchema }),
};
