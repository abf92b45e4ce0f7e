import { withKeyedLock } from "#host/base/keyed-lock.ts";

/** Orders what settles a chat's turns: accepting one, changing their queue, choosing the model. */
export function withChatTurnLock<T>(chatId: number, work: () => Promise<T> | T): Promise<T> {
  return withKeyedLock(`chat-turn:${chatId}`, work);
}
