import { z } from "zod";
import {
  attachmentLimits,
  attachmentMessages,
  validateAttachmentLimits,
} from "../attachment-limits.ts";
import { elementMarkSchema } from "../preview-page/element-mark.ts";
import { chatModeSchema } from "../settings-record.ts";

/** Lengths in characters; attachments have limits of their own. */
export const chatTurnLimits = {
  prompt: 1024 * 1024,
  selectedComponents: 256,
  componentText: 4096,
  id: 256,
  /** The message of a failure that a window reports to the chat. */
  errorText: 65_536,
};

const idSchema = z.string().max(chatTurnLimits.id);
const componentTextSchema = z.string().max(chatTurnLimits.componentText);

/** Names one turn of one chat. */
export const chatStreamInvocationRefSchema = z.object({
  kind: z.literal("chat-stream"),
  entityKey: z.number(),
  operationId: idSchema.min(1),
});
export type ChatStreamInvocationRef = z.infer<typeof chatStreamInvocationRefSchema>;

const encodedAttachmentSchema = z.object({
  name: z.string().max(1024),
  /** The MIME type. */
  type: z.string().max(256),
  /** A base64 data URL. */
  data: z.string(),
  attachmentType: z.enum(["upload-to-codebase", "chat-context"]),
});
export type EncodedAttachment = z.infer<typeof encodedAttachmentSchema>;

/** Refuses what breaks a limit; such an issue ends the checks that build on this one. */
function checkLimits(
  attachments: EncodedAttachment[],
  context: z.RefinementCtx,
  path: string[] = [],
): void {
  const result = validateAttachmentLimits(attachments);
  if (!result.ok)
    context.addIssue({ code: "custom", message: result.message, path, continue: false });
}

/** Counts the list before it looks at any entry, and adds the sizes up only when each is valid. */
export const encodedAttachmentsSchema = z
  .custom<EncodedAttachment[]>(
    (list) => !Array.isArray(list) || list.length <= attachmentLimits.files,
    attachmentMessages.tooManyFiles(),
  )
  .pipe(
    z
      .array(
        encodedAttachmentSchema.superRefine((attachment, context) =>
          checkLimits([attachment], context, ["data"]),
        ),
      )
      .superRefine((attachments, context) => checkLimits(attachments, context)),
  );

/** What tells one element from the others that the same code renders, such as the cards of a list. */
export const componentUseShape = {
  /** What it shows, or the beginning of that. */
  text: z.string().max(200).optional(),
  /** Which of them it is, from 1. */
  number: z.int().positive().optional(),
  count: z.int().positive().optional(),
};

/** One component that was picked in the preview. */
export const selectedComponentSchema = z.object({
  ...componentUseShape,
  id: componentTextSchema,
  name: componentTextSchema,
  runtimeId: componentTextSchema.optional(),
  relativePath: componentTextSchema,
  /** Where it stood when it was picked. */
  lineNumber: z.number(),
  columnNumber: z.number(),
  /** Absent when its source could not be read. */
  mark: elementMarkSchema.optional(),
});
export type SelectedComponent = z.infer<typeof selectedComponentSchema>;

/** One turn of a chat as a window asks for it. */
export const chatStreamRequestSchema = z.object({
  chatId: z.number(),
  appId: z.int().positive().optional(),
  invocationRef: chatStreamInvocationRefSchema.optional(),
  streamId: z.number().optional(),
  prompt: z.string().max(chatTurnLimits.prompt),
  intentId: idSchema.min(1).optional(),
  /** Sends the last prompt to the model again. */
  redo: z.boolean().optional(),
  attachments: encodedAttachmentsSchema.optional(),
  selectedComponents: z
    .array(selectedComponentSchema)
    .max(chatTurnLimits.selectedComponents)
    .optional(),
  requestedChatMode: chatModeSchema.nullish(),
  userInputRequestId: idSchema.optional(),
  planAcceptInNewChat: z.boolean().optional(),
  includePlannerTasks: z.boolean().optional(),
  /** The prompt was spoken, and the answer will be read aloud. */
  isSpoken: z.boolean().optional(),
});
export type ChatStreamRequest = z.infer<typeof chatStreamRequestSchema>;

/** How an event names its turn. */
export const turnShape = {
  chatId: z.number(),
  invocationRef: chatStreamInvocationRefSchema.optional(),
  streamId: z.number().optional(),
};

export const chatResponseEndSchema = z.object({
  ...turnShape,
  updatedFiles: z.boolean(),
  extraFiles: z.array(z.string()).optional(),
  extraFilesError: z.string().optional(),
  warningMessages: z.array(z.string()).optional(),
  totalTokens: z.number().optional(),
  contextWindow: z.number().optional(),
  chatSummary: z.string().optional(),
  wasCancelled: z.boolean().optional(),
  pausePromptQueue: z.boolean().optional(),
});
export type ChatResponseEnd = z.infer<typeof chatResponseEndSchema>;
