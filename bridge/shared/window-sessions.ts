import { z } from "zod";
import { selectedComponentSchema } from "./chat-turns/request.ts";

const id = z.number().int().positive();
const path = z.string().max(10_000);

/** Names the session of a window; its page keeps its chat tabs under it. */
export const windowSessionIdSchema = z.uuid();

/**
 * The session of the first window, also of its page until the host has told it another; the tabs
 * stored under it come back at the next start.
 */
export const primaryWindowSessionId = "00000000-0000-4000-8000-000000000001";

/** An app or a chat, as windows show and close it. */
export const entityRefSchema = z.object({ kind: z.enum(["app", "chat"]), id });
export type EntityRef = z.infer<typeof entityRefSchema>;

export function entityKey(entity: EntityRef): string {
  return `${entity.kind}:${entity.id}`;
}

export const entityDisposedMessageSchema = z.object({ epoch: id, entity: entityRefSchema });
export type EntityDisposedMessage = z.infer<typeof entityDisposedMessageSchema>;

/** High-volume payloads that only reach windows which asked for them. */
export const interestKindSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("app-output"), appId: id }),
  z.object({ kind: z.literal("chat-chunk"), chatId: id }),
]);
export type InterestKind = z.infer<typeof interestKindSchema>;

/** One chat tab of a window. */
const chatTabOwnershipSchema = z.object({ tabInstanceId: z.uuid(), chatId: id });
export type ChatTabOwnership = z.infer<typeof chatTabOwnershipSchema>;

export const chatTabOwnershipListSchema = z.array(chatTabOwnershipSchema).max(100);

/** What a chat tab shows; it moves with the tab to another window. */
const chatTabPresentationSchema = z.object({
  draftInput: z.string().max(1_000_000),
  /** Where the message list stands; null at its end, which it then follows. */
  scrollTop: z.number().nonnegative().nullable(),
  selectedFile: z.object({ path, line: id.nullish() }).nullable(),
  editorCursor: z
    .object({ appId: z.number().int().nullable(), path, lineNumber: id, column: id })
    .nullable(),
  stagedDiffFile: path.nullable(),
  previewHistory: z.array(z.string().max(20_000)).max(100),
  previewHistoryPosition: z.number().int().nonnegative(),
  previewRouteSource: z.enum(["none", "velkrin-studio", "app"]).optional(),
  previewMode: z.enum([
    "preview",
    "code",
    "problems",
    "configure",
    "publish",
    "security",
    "tests",
    "plan",
  ]),
  isPreviewOpen: z.boolean(),
  isChatPanelHidden: z.boolean(),
  terminalOpen: z.boolean(),
  selectedComponents: z.array(selectedComponentSchema).max(100),
});
export type ChatTabPresentation = z.infer<typeof chatTabPresentationSchema>;

export const chatTabTransferPayloadSchema = z.object({
  tabInstanceId: z.uuid(),
  chatId: id,
  appId: id,
  presentation: chatTabPresentationSchema,
});
export type ChatTabTransferPayload = z.infer<typeof chatTabTransferPayloadSchema>;
