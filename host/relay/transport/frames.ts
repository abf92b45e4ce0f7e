import { z } from "zod";

export interface OutboundFrame {
  type: "data";
  packetId: string;
  targetDeviceId: string;
  sessionId: string;
  sequence: number;
  expiresAt: string;
  ciphertext: string;
}

export const inboundFrameSchema = z.object({
  packetId: z.string().nullish(),
  sessionId: z.string(),
  ciphertext: z.string(),
  sourceDeviceId: z.string().nullish(),
  /** On the frames that open a session. */
  sourceEncryptionPublicKey: z.string().nullish(),
});
export type InboundFrame = z.infer<typeof inboundFrameSchema>;

export const socketFrameSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal(["ready", "ping", "pong"]) }),
  z.object({ type: z.literal("ack"), packetId: z.string() }),
  inboundFrameSchema.extend({ type: z.literal("data") }),
]);

export const notConnected = () =>
  new Error("Cannot send data frame: Relay WebSocket is not connected");

/** One connection to the relay. It reports nothing once it is closed. */
export interface Transport {
  readonly kind: "websocket" | "http";
  /** Resolves when the relay is ready. */
  open(): Promise<void>;
  /** Resolves when the relay has acknowledged the frame. */
  send(frame: OutboundFrame): Promise<void>;
  close(reason: string): void;
}

export interface TransportListeners {
  onData(frame: InboundFrame): void;
  /** Nothing gets through until the connection has recovered, or is made anew. */
  onError(error: Error): void;
  onRecovered(): void;
  /** The relay has ended the connection. */
  onDisconnected(reason: string): void;
}
