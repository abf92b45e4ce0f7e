import type { MessageHandlers } from "./messages.ts";

/** Calls the handler of the message's type, if there is one. */
export function dispatchMessage<Message extends { type: string }>(
  handlers: MessageHandlers<Message>,
  message: Message,
): void {
  if (!Object.hasOwn(handlers, message.type)) return;
  (handlers as Record<string, ((message: Message) => void) | undefined>)[message.type]?.(message);
}
