import { z } from "zod";
import { encodedAttachmentsSchema } from "#bridge/shared/chat-turns/request.ts";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { chatModeSchema, resolvedModelSelectionSchema } from "#bridge/shared/settings-record.ts";

/** How many messages of a long chat are rendered together. */
export const messagesPerPage = 25;

/** One message as windows see it. */
export const chatMessageSchema = z.object({
  id: z.number(),
  role: z.enum(["user", "assistant"]),
  content: z.string(),
  approvalState: z.enum(["approved", "rejected"]).nullish(),
  /** The commit that applied the message. */
  commitHash: z.string().nullish(),
  /** The commit that the turn started from. */
  sourceCommitHash: z.string().nullish(),
  dbTimestamp: z.string().nullish(),
  createdAt: z.union([z.date(), z.string()]).optional(),
  requestId: z.string().nullish(),
  totalTokens: z.number().nullish(),
  inputTokens: z.number().nullish(),
  outputTokens: z.number().nullish(),
  model: z.string().nullish(),
});
export type ChatMessage = z.infer<typeof chatMessageSchema>;

/** A chat with its messages, oldest first. */
const chatSchema = z.object({
  id: z.number(),
  appId: z.number(),
  appType: z.enum(["app", "chat"]).optional(),
  title: z.string(),
  messages: z.array(chatMessageSchema),
  initialCommitHash: z.string().nullish(),
  dbTimestamp: z.string().nullish(),
  chatMode: chatModeSchema.nullable(),
  modelSelection: resolvedModelSelectionSchema.nullish(),
  referencedApps: z.array(z.object({ id: z.number(), name: z.string() })),
});
export type Chat = z.infer<typeof chatSchema>;

const chatMetadataSchema = z.object({
  id: z.number(),
  appId: z.number(),
  title: z.string().nullable(),
  createdAt: z.date(),
  chatMode: chatModeSchema.nullable(),
  isFavorite: z.boolean(),
});
export type ChatMetadata = z.infer<typeof chatMetadataSchema>;

const chatListItemSchema = z.object({ ...chatMetadataSchema.shape, totalTokens: z.number() });
export type ChatListItem = z.infer<typeof chatListItemSchema>;

const chatSearchHitSchema = z.object({
  id: z.number(),
  appId: z.number(),
  title: z.string().nullable(),
  createdAt: z.date(),
  matchedMessageContent: z.string().nullable(),
});
export type ChatSearchHit = z.infer<typeof chatSearchHitSchema>;

const tokenCountSchema = z.object({
  estimatedTotalTokens: z.number(),
  actualMaxTokens: z.number().nullable(),
  messageHistoryTokens: z.number(),
  codebaseTokens: z.number(),
  mentionedAppsTokens: z.number(),
  inputTokens: z.number(),
  systemPromptTokens: z.number(),
  contextWindow: z.number(),
});

const chats: QueryInvalidationScope = { family: "chats" };
const oneChat = (chatId: number): QueryInvalidationScope => ({ family: "chat", chatId });

/** The host encrypts what stands in a field whose name begins so. */
export const secretFieldPrefix = "secret ";

/** The name of a field that each app has of its own. What is begun there goes with the app. */
export const appFieldName = (field: string, appId: number): string => `${field} ${appId}`;

/** What stands in a composer and was not sent, or in another field and was not saved. */
const draftSchema = z.object({
  /** Null for the composer of the home screen, and for a field that belongs to no chat. */
  chatId: z.number().nullable(),
  /** Absent for a composer. The text of any other field is JSON. */
  field: z.string().optional(),
  text: z.string(),
});
/** With the files of a queued prompt that an earlier run did not come to. */
const keptDraftSchema = draftSchema.extend({ attachments: encodedAttachmentsSchema.optional() });
export type Draft = z.infer<typeof keptDraftSchema>;

export const chatContracts = {
  /** What was written in this window before its page was loaded; several may be of one chat. */
  getDrafts: defineContract({
    channel: "get-drafts",
    input: z.void(),
    output: z.array(keptDraftSchema),
  }),
  saveDraft: defineContract({ channel: "save-draft", input: draftSchema, output: z.void() }),
  getChat: defineContract({ channel: "get-chat", input: z.number(), output: chatSchema }),
  /** The chat with the last pages of its messages. A long one opens with them. */
  getChatEnd: defineContract({
    channel: "get-chat-end",
    input: z.number(),
    output: z.object({ chat: chatSchema, isWhole: z.boolean() }),
  }),
  /** The chats of one app, or of all. */
  getChats: defineContract({
    channel: "get-chats",
    input: z.number().optional(),
    output: z.array(chatListItemSchema),
  }),
  getChatMetadata: defineContract({
    channel: "get-chat-metadata",
    input: z.number(),
    output: chatMetadataSchema,
  }),
  createChat: defineContract({
    channel: "create-chat",
    input: z.union([
      z.number(),
      z.object({
        appId: z.number(),
        initialChatMode: chatModeSchema.optional(),
        /** The chat that the user comes from. The new one keeps its model. */
        fromChatId: z.number().optional(),
        /** Ties the chat to a first prompt that may still be called off. */
        firstPromptCreationOperationId: z.string().min(1).optional(),
      }),
    ]),
    output: z.number(),
    invalidates: () => [chats],
    originHandles: () => [chats],
  }),
  createChatInDefaultProject: defineContract({
    channel: "create-chat-in-default-project",
    input: z.void(),
    output: z.object({ chatId: z.number(), appId: z.number() }),
    invalidates: () => [chats],
    originHandles: () => [chats],
  }),
  updateChat: defineContract({
    channel: "update-chat",
    input: z.object({
      chatId: z.number(),
      title: z.string().optional(),
      chatMode: chatModeSchema.nullish(),
      modelSelection: resolvedModelSelectionSchema.optional(),
    }),
    output: z.void(),
    invalidates: ({ chatId }) => [chats, oneChat(chatId)],
    originHandles: () => [chats],
  }),
  setChatFavorite: defineContract({
    channel: "set-chat-favorite",
    input: z.object({ chatId: z.number(), isFavorite: z.boolean() }),
    output: z.object({ isFavorite: z.boolean() }),
    invalidates: ({ chatId }) => [chats, oneChat(chatId)],
    originHandles: () => [chats],
  }),
  removeChatReferencedApp: defineContract({
    channel: "remove-chat-referenced-app",
    input: z.object({ chatId: z.number(), appId: z.number() }),
    output: z.void(),
    invalidates: ({ chatId }) => [oneChat(chatId)],
    originHandles: ({ chatId }) => [oneChat(chatId)],
  }),
  deleteChat: defineContract({
    channel: "delete-chat",
    input: z.number(),
    output: z.void(),
    invalidates: () => [chats],
  }),
  clearAppChats: defineContract({
    channel: "clear-app-chats",
    input: z.number(),
    output: z.object({ deletedCount: z.number() }),
    invalidates: () => [chats],
  }),
  deleteMessages: defineContract({
    channel: "delete-messages",
    input: z.number(),
    output: z.void(),
    invalidates: (chatId) => [oneChat(chatId)],
  }),
  searchChats: defineContract({
    channel: "search-chats",
    input: z.object({ appId: z.number(), query: z.string() }),
    output: z.array(chatSearchHitSchema),
  }),
  /** `input` is the prompt being written. */
  countTokens: defineContract({
    channel: "chat:count-tokens",
    input: z.object({ chatId: z.number(), input: z.string() }),
    output: tokenCountSchema,
  }),
  cancelStream: defineContract({
    channel: "chat:cancel",
    input: z.number(),
    output: z.boolean(),
  }),
  responseAck: defineContract({
    channel: "chat:response:ack",
    input: z.object({ chatId: z.int().nonnegative(), lastSeq: z.int().nonnegative() }),
    output: z.void(),
  }),
  classifyMode: defineContract({
    channel: "chat:classify-mode",
    input: z.object({ prompt: z.string() }),
    output: z.object({ mode: chatModeSchema.exclude(["plan"]).nullable() }),
  }),
};
