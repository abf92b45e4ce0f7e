import { z } from "zod";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import type {
  IntentPolicy,
  WindowIntentContract,
  WindowMachineDefinition,
} from "./window-machine.ts";
import { wireErrorSchema } from "./wire-error.ts";

const appId = z.int().positive();
const operationId = z.string().min(1);
const time = z.number().nonnegative();
const count = z.int().nonnegative();

/** The running development server of one app. */
export interface AppRunKey {
  appId: number;
}
export const appRunActorKey = (id: number): AppRunKey => ({ appId: id });

const appRunInvocationRefSchema = z.strictObject({
  kind: z.literal("app-run"),
  entityKey: appId,
  operationId,
});
export type AppRunInvocationRef = z.infer<typeof appRunInvocationRefSchema>;

/** Where the preview finds the app, and where the app's own server listens. */
const appRunUrlSchema = z.strictObject({
  appUrl: z.string().min(1),
  originalUrl: z.string().min(1),
  mode: z.enum(["host", "docker", "cloud"]),
  /** Another program has the preview's usual address, and only there the browser finds the user's entries. */
  isMoved: z.boolean().optional(),
});
export type AppRunUrl = z.infer<typeof appRunUrlSchema>;

const begun = { operationId, startedAt: time };
const begunAfterLook = { ...begun, expectedRevision: count };

/** In the app's log while its server runs and the preview still has no page to show. */
export const waitingForPage = "Waiting for the app to open a port...";

/** In the app's log where a start has failed and goes on in another way: what stands above is settled. */
export const startingAgain = "Starting the app in another way...";

/** Node.js writes it where a server, perhaps only a part of the app, could not have its port. */
export const missedPort = "EADDRINUSE";

/** The failure of a start that has waited for that too long. The app runs on, and may open one later. */
export const noPageFailure = "The app runs, but it has opened no port with a page to show.";

/** What a window may ask of an app's run. */
const appRunIntentSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("START"), ...begunAfterLook }),
  z.discriminatedUnion("operation", [
    z.strictObject({
      type: z.literal("RESTART"),
      ...begunAfterLook,
      operation: z.literal("restart"),
      options: z.strictObject({ removeNodeModules: z.boolean(), recreateSandbox: z.boolean() }),
    }),
    z.strictObject({
      type: z.literal("RESTART"),
      ...begunAfterLook,
      operation: z.literal("rebuild"),
    }),
  ]),
  z.strictObject({
    type: z.literal("STOP_REQUESTED"),
    ...begun,
    /** The run to stop. */
    activeInvocationRef: appRunInvocationRefSchema,
  }),
  z.strictObject({ type: z.literal("MANUAL_RELOAD"), ...begun }),
]);
export type AppRunIntent = z.infer<typeof appRunIntentSchema>;

const afterLook: IntentPolicy = {
  completion: "tracked-completion",
  observedRevision: { kind: "actor" },
};
const appRunIntentPolicies: Record<AppRunIntent["type"], IntentPolicy> = {
  START: afterLook,
  RESTART: afterLook,
  STOP_REQUESTED: { completion: "tracked-completion", observedRevision: { kind: "none" } },
  MANUAL_RELOAD: { completion: "admission-only", observedRevision: { kind: "none" } },
};

const exitSchema = z.strictObject({ exitCode: z.int().nullable(), timestamp: time.nullable() });

const appRunPhases = [
  "idle",
  "starting",
  "ready",
  "reloading",
  "stopping",
  "stopped",
  "errored",
] as const;

/** What windows see of an app's run. */
export const appRunSnapshotSchema = z.strictObject({
  appId,
  revision: count,
  /** Grows each time the preview must load again. */
  previewReloadEpoch: count,
  /** Grows each time the app's server sends its pages an update, which most take in as they are. */
  hotUpdates: count,
  /** Grows each time files have changed that a page shows by itself if it takes updates. */
  fileChanges: count,
  phase: z.enum(appRunPhases),
  operation: z.enum(["run", "restart", "rebuild", "stop", "reload"]).nullable(),
  startedAt: time.nullable(),
  url: appRunUrlSchema.nullable(),
  operationError: wireErrorSchema.nullable(),
  exit: exitSchema.nullable(),
  capabilities: z.strictObject({
    canStart: z.boolean(),
    canRestart: z.boolean(),
    canRebuild: z.boolean(),
    canStop: z.boolean(),
    canReload: z.boolean(),
  }),
  invocationRef: appRunInvocationRefSchema.nullable(),
  lastSettlement: z
    .strictObject({
      operationId,
      kind: z.enum(["run", "stop"]),
      outcome: z.enum(["succeeded", "failed"]),
      error: wireErrorSchema.optional(),
    })
    .nullable(),
});
export type AppRunSnapshot = z.infer<typeof appRunSnapshotSchema>;

const operation = z.enum(["run", "stop"]);

/** How a tracked intent ended. */
export const appRunOperationOutcomeSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("succeeded"), operation }),
  z.strictObject({ kind: z.literal("failed"), operation, error: wireErrorSchema }),
  z.strictObject({
    kind: z.literal("cancelled"),
    reason: z.enum([
      "superseded",
      "actor-disposed",
      "app-disposed",
      "machine-disposed",
      "host-disposed",
      "window-disposed",
    ]),
  }),
]);
export type AppRunOperationOutcome = z.infer<typeof appRunOperationOutcomeSchema>;

export interface AppRunWindowTypes {
  key: AppRunKey;
  intent: AppRunIntent;
  snapshot: AppRunSnapshot;
}

export const appRunIntentContract: WindowIntentContract = {
  intents: appRunIntentPolicies,
  operationOutcome: {
    maxEnvelopeBytes: 64 * 1024,
    invocationRefCodec: z.strictObject({
      kind: z.literal("app-run"),
      entityKey: z.int(),
      operationId: z.string().min(1).max(256),
    }),
    outcomeCodec: appRunOperationOutcomeSchema,
  },
};

export const appRunWindowMachine: WindowMachineDefinition<AppRunWindowTypes> = {
  id: "app_run",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ appId }),
    keyToString: (key) => String(key.appId),
    eventCodec: appRunIntentSchema,
    snapshotCodec: appRunSnapshotSchema,
    unavailableSnapshot: (key) => ({
      appId: key.appId,
      revision: 0,
      previewReloadEpoch: 0,
      hotUpdates: 0,
      fileChanges: 0,
      phase: "idle",
      operation: null,
      startedAt: null,
      url: null,
      operationError: null,
      exit: null,
      capabilities: {
        canStart: true,
        canRestart: false,
        canRebuild: false,
        canStop: false,
        canReload: false,
      },
      invocationRef: null,
      lastSettlement: null,
    }),
  },
  remoteIntent: appRunIntentContract,
};
