import { z } from "zod";
import {
  chatResponseEndSchema,
  turnShape,
  chatStreamRequestSchema,
} from "#bridge/shared/chat-turns/request.ts";
import { streamingPatchSchema } from "#bridge/shared/chat-turns/streaming-patch.ts";
import { defineEvent, defineStream } from "#bridge/shared/contract.ts";
import { chatModeSchema } from "#bridge/shared/settings-record.ts";
import { agentTodoSchema } from "./agent.ts";
import { chatMessageSchema } from "./chat.ts";

const chatResponseChunkSchema = z.object({
  ...turnShape,
  /** The whole list of the chat. */
  messages: z.array(chatMessageSchema).optional(),
  /** The message that `streamingPatch` changes. */
  streamingMessageId: z.number().optional(),
  streamingPatch: streamingPatchSchema.optional(),
  streamingPreview: z.object({ content: z.string() }).optional(),
  /** The agent's to-do list, for a window that joins a running turn. */
  todos: z.array(agentTodoSchema).optional(),
  chunkSeq: z.int().nonnegative().optional(),
  /** The mode that the turn runs in, whatever was asked for. */
  effectiveChatMode: chatModeSchema.optional(),
  acceptedUserInputRequestId: z.string().optional(),
});
export type ChatResponseChunk = z.infer<typeof chatResponseChunkSchema>;
/** What a window receives that begins to follow a chat. */
export type ChatBacklog = Pick<ChatResponseChunk, "messages" | "streamingPreview" | "todos">;

const chatResponseErrorSchema = z.object({
  ...turnShape,
  error: z.string(),
  warningMessages: z.array(z.string()).optional(),
});

/** The events of every chat turn; windows submit turns through the chat's actor, not here. */
export const chatStreamContract = defineStream({
  channel: "chat:stream",
  input: chatStreamRequestSchema,
  keyField: "chatId",
  events: {
    chunk: defineEvent({ channel: "chat:response:chunk", payload: chatResponseChunkSchema }),
    end: defineEvent({ channel: "chat:response:end", payload: chatResponseEndSchema }),
    error: defineEvent({ channel: "chat:response:error", payload: chatResponseErrorSchema }),
  },
});
