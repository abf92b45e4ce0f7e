import { parseMessageAttachments } from "#bridge/shared/response-tags/attachment-tags.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";

/**
 * Whether the user has attached what somebody else may have written, and may ask the model for something in its own
 * words. What stands in a picture, the user has seen.
 */
export const hasAttachedText = (messages: Pick<ChatMessage, "role" | "content">[]): boolean =>
  messages
    .flatMap(({ role, content }) => (role === "user" ? parseMessageAttachments(content) : []))
    .some(({ type }) => !/^image\/(?!svg)/.test(type));
