import type { ChatMetadata } from "#bridge/contracts/chat.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  type ChatMode,
  normalizeChatMode,
  storedChatModeSchema,
} from "#bridge/shared/settings-record.ts";
import { type ChatRow, chats } from "#host/core/database/index.ts";

/** The mode that a chat keeps; null when it has none, or one that no longer exists. */
export function parseStoredChatMode(stored: string | null | undefined): ChatMode | null {
  const { data } = storedChatModeSchema.safeParse(stored);
  return data ? normalizeChatMode(data) : null;
}

/** The ids in a stored list of referenced apps; whatever else stands in it is dropped. */
export function parseReferencedAppIds(stored: unknown): number[] {
  return Array.isArray(stored) ? stored.filter((id) => Number.isInteger(id)) : [];
}

export const chatMetadataColumns = {
  id: chats.id,
  appId: chats.appId,
  title: chats.title,
  createdAt: chats.createdAt,
  chatMode: chats.chatMode,
  isFavorite: chats.isFavorite,
};

export function toChatMetadata(
  chat: Pick<ChatRow, keyof typeof chatMetadataColumns>,
): ChatMetadata {
  return { ...chat, chatMode: parseStoredChatMode(chat.chatMode) };
}

export function chatNotFound(): VelkrinStudioError {
  return new VelkrinStudioError("Chat not found", ErrorKind.NotFound);
}
