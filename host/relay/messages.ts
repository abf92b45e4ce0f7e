// What host and phone say to each other inside the encrypted envelopes.
import { randomUUID } from "node:crypto";
import { z } from "zod";

export interface AppMessage {
  protocolVersion: 1;
  /** An event comes unasked; a request gets one response, or a stream of messages. */
  kind: "event" | "response" | "stream";
  messageId: string;
  /** The `messageId` of the request. */
  correlationId?: string;
  messageType: string;
  sentAt: string;
  payload: object;
}

export const receivedMessageSchema = z.object({
  messageId: z.string(),
  messageType: z.string(),
  sentAt: z.string().optional().catch(undefined),
  payload: z.record(z.string(), z.unknown()).catch({}),
});
export type ReceivedMessage = z.infer<typeof receivedMessageSchema>;

/** Sends to the session of a request, and resolves when the relay has confirmed it. */
export type SendMessage = (message: AppMessage) => Promise<void>;

export function buildMessage(
  kind: AppMessage["kind"],
  messageType: string,
  payload: object,
  request?: ReceivedMessage,
): AppMessage {
  return {
    protocolVersion: 1,
    kind,
    messageId: randomUUID(),
    correlationId: request?.messageId,
    messageType,
    sentAt: new Date().toISOString(),
    payload,
  };
}
