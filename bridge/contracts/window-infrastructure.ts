/*
 * Declares the requests that a page can make about its window, and the events that windows
 * receive, as channel names paired with zod schemas. The bootstrap request carries the last
 * invalidation epoch a page saw and answers with the window's session id and what there is to
 * catch up on; later changes arrive as events. Moving a chat tab between windows takes several
 * requests and one event, tied together by a single transfer id. The small schemas at the top are
 * shared, so that requests, answers and events agree on the shape of ids.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import {
  queryInvalidationBatchSchema,
  queryInvalidationMessageSchema,
  queryInvalidationScopeSchema,
} from "#bridge/shared/invalidation-scopes.ts";
import {
  chatTabOwnershipListSchema,
  chatTabTransferPayloadSchema,
  entityDisposedMessageSchema,
  entityRefSchema,
  interestKindSchema,
  windowSessionIdSchema,
} from "#bridge/shared/window-sessions.ts";

/**
 * Zero, negative numbers and fractions are refused, so a missing id cannot pass as 0.
 */
const id = z.int().positive();
/**
 * Zero has to be valid here, unlike in an id: the invalidation bus starts counting at 0, and its
 * first batch has epoch 1.
 */
const epoch = z.int().nonnegative();
/**
 * Kept as an object so that it can serve alone as an input or output, while its shape is spread
 * into the larger transfer schemas.
 */
const transferRef = z.object({ transferId: z.uuid() });
const windowRef = z.object({ windowSessionId: windowSessionIdSchema });

/** The chat tab that a transfer takes out of its source window. */
const transferredChatTabSchema = z.object({
  ...transferRef.shape,
  tabInstanceId: z.uuid(),
  chatId: id,
});
/**
 * Derived from the schema, so a field added there reaches the type without a second edit.
 */
export type TransferredChatTab = z.infer<typeof transferredChatTabSchema>;

/** What a page needs to know before it shows anything. */
const windowBootstrapSchema = z.object({
  ...windowRef.shape,
  currentQueryInvalidationEpoch: epoch,
  missedInvalidations: z.array(queryInvalidationBatchSchema),
  recoveryScopes: z.array(queryInvalidationScopeSchema),
  initialEntity: entityRefSchema.optional(),
  initialChatAppId: id.optional(),
  mayMigrateLegacyChatTabSession: z.boolean(),
  restorableWindowSessionIds: z.array(windowSessionIdSchema),
});
/**
 * The two optional fields may be absent, while the lists must be present even when they are empty.
 */
export type WindowBootstrap = z.infer<typeof windowBootstrapSchema>;

/**
 * Beginning a transfer hands over the payload together with a tab ownership list, and adopting it
 * gives back a payload of the same schema for the id alone. Rejecting answers with a flag, so a
 * caller can tell whether anything was aborted. Confirming the removal takes the same three fields
 * that the removal event carries, so a source window can return what it received unchanged.
 */
export const windowInfrastructureContracts = {
  bootstrap: defineContract({
    channel: "window-infrastructure:bootstrap",
    input: z.object({ lastSeenQueryInvalidationEpoch: epoch.optional() }),
    output: windowBootstrapSchema,
  }),
  openEntityInNewWindow: defineContract({
    channel: "window-infrastructure:open-entity-in-new-window",
    input: entityRefSchema,
    output: windowRef,
  }),
  beginChatTabTransfer: defineContract({
    channel: "window-infrastructure:begin-chat-tab-transfer",
    input: z.object({
      ...transferRef.shape,
      payload: chatTabTransferPayloadSchema,
      tabs: chatTabOwnershipListSchema,
    }),
    output: transferRef,
  }),
  adoptChatTabTransfer: defineContract({
    channel: "window-infrastructure:adopt-chat-tab-transfer",
    input: transferRef,
    output: chatTabTransferPayloadSchema,
  }),
  rejectChatTabTransfer: defineContract({
    channel: "window-infrastructure:reject-chat-tab-transfer",
    input: transferRef,
    output: z.object({ aborted: z.boolean() }),
  }),
  acknowledgeChatTabTransfer: defineContract({
    channel: "window-infrastructure:acknowledge-chat-tab-transfer",
    input: transferRef,
    output: z.void(),
  }),
  confirmSourceChatTabRemoval: defineContract({
    channel: "window-infrastructure:confirm-source-chat-tab-removal",
    input: transferredChatTabSchema,
    output: z.void(),
  }),
  focusChat: defineContract({
    channel: "window-infrastructure:focus-chat",
    input: z.object({ chatId: id }),
    output: windowRef,
  }),
  /** Whether the user looks at the chat, in whatever window. */
  isUserAtChat: defineContract({
    channel: "window-infrastructure:is-user-at-chat",
    input: z.object({ chatId: id }),
    output: z.boolean(),
  }),
  setFocused: defineContract({
    channel: "window-infrastructure:set-focused",
    input: z.void(),
    output: z.void(),
  }),
  setVisibleEntities: defineContract({
    channel: "window-infrastructure:set-visible-entities",
    input: z.array(entityRefSchema),
    output: z.void(),
  }),
  setChatTabOwnership: defineContract({
    channel: "window-infrastructure:set-chat-tab-ownership",
    input: chatTabOwnershipListSchema,
    output: z.void(),
  }),
  attachInterest: defineContract({
    channel: "window-infrastructure:attach-interest",
    input: interestKindSchema,
    output: z.void(),
  }),
  detachInterest: defineContract({
    channel: "window-infrastructure:detach-interest",
    input: interestKindSchema,
    output: z.void(),
  }),
};

/**
 * These channels start with "window:", apart from the request channels above. The host's
 * publishers read the channel names from here, so renaming one changes the sender too, but tests
 * that spell the name out must follow.
 */
export const windowInfrastructureEvents = {
  queryInvalidations: defineEvent({
    channel: "window:query-invalidations",
    payload: queryInvalidationMessageSchema,
  }),
  entityDisposed: defineEvent({
    channel: "window:entity-disposed",
    payload: entityDisposedMessageSchema,
  }),
  removeTransferredChatTab: defineEvent({
    channel: "window:chat-tab-transfer-remove-source",
    payload: transferredChatTabSchema,
  }),
  navigateToChat: defineEvent({
    channel: "window:navigate-to-chat",
    payload: z.object({ chatId: id, appId: id }),
  }),
};
