import { z } from "zod";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import type { IntentPolicy, WindowMachineDefinition } from "./window-machine.ts";

/** A finished image as windows see it; its paths stay in the host. */
export const imageGenerationResultSchema = z.strictObject({
  fileName: z.string(),
  appId: z.number(),
  appName: z.string(),
});
export type ImageGenerationResult = z.infer<typeof imageGenerationResultSchema>;

const text = z.string().min(1);

/** One actor holds the jobs of all apps. */
export interface ImageGenerationKey {
  scope: "jobs";
}
export const imageGenerationActorKey: ImageGenerationKey = Object.freeze({ scope: "jobs" });

const imageGenerationInvocationRefSchema = z.strictObject({
  kind: z.literal("image-generation"),
  /** The job. */
  entityKey: text,
  operationId: text,
});
export type ImageGenerationInvocationRef = z.infer<typeof imageGenerationInvocationRefSchema>;

const imageThemeModes = ["plain", "3d-clay", "real-photography", "isometric-illustration"] as const;

export const maxImagePromptLength = 2000;

/** A job as a window submits it. */
export const imageGenerationJobSpecSchema = z.strictObject({
  id: text,
  startedAt: z.number(),
  prompt: text.max(maxImagePromptLength),
  themeMode: z.enum(imageThemeModes),
  targetAppId: z.int().positive(),
  targetAppName: text,
  /** Where the user started the job. */
  source: z.enum(["chat", "media-library"]).optional(),
  /** The chat with whose next message the image goes. */
  chatId: z.int().positive().optional(),
});
export type ImageGenerationJobSpec = z.infer<typeof imageGenerationJobSpecSchema>;

const imageGenerationIntentSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("SUBMIT"),
    job: imageGenerationJobSpecSchema,
    requestId: z.string().min(1, "RequestId must be a non-empty string"),
    operationId: text,
  }),
  z.strictObject({
    type: z.literal("CANCEL_REQUESTED"),
    jobId: text,
    activeInvocationRef: imageGenerationInvocationRefSchema,
  }),
]);
export type ImageGenerationIntent = z.infer<typeof imageGenerationIntentSchema>;

const tracked: IntentPolicy = {
  completion: "tracked-completion",
  observedRevision: { kind: "none" },
};
export const imageGenerationIntentPolicies: Record<ImageGenerationIntent["type"], IntentPolicy> = {
  SUBMIT: tracked,
  CANCEL_REQUESTED: tracked,
};

/** A job as windows see it; paths stay in the host. */
const imageGenerationJobSchema = z.strictObject({
  ...imageGenerationJobSpecSchema.shape,
  requestId: text,
  status: z.enum(["pending", "cancelling", "success", "error", "cancelled"]),
  result: imageGenerationResultSchema.optional(),
  error: z.string().optional(),
  /** The image was there before its cancellation took effect. */
  lateAfterCancel: z.boolean().optional(),
  /** Null once the job has ended. */
  activeInvocationRef: imageGenerationInvocationRefSchema.nullable(),
});
export type ImageGenerationJob = z.infer<typeof imageGenerationJobSchema>;

export const imageGenerationSnapshotSchema = z.strictObject({
  jobs: z.array(imageGenerationJobSchema),
  revision: z.int().nonnegative(),
});
type ImageGenerationSnapshot = z.infer<typeof imageGenerationSnapshotSchema>;

export interface ImageGenerationWindowTypes {
  key: ImageGenerationKey;
  intent: ImageGenerationIntent;
  snapshot: ImageGenerationSnapshot;
}

export const imageGenerationWindowMachine: WindowMachineDefinition<ImageGenerationWindowTypes> = {
  id: "image_generation",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ scope: z.literal("jobs") }),
    keyToString: ({ scope }) => scope,
    eventCodec: imageGenerationIntentSchema,
    snapshotCodec: imageGenerationSnapshotSchema,
    unavailableSnapshot: () => ({ jobs: [], revision: 0 }),
  },
};
