import { randomUUID } from "node:crypto";
import { vi } from "vitest";
import { decryptE2eeEnvelope, encryptE2eeEnvelope } from "#host/relay/identity/envelope.ts";
import { deriveSessionKey, generateIdentityKeys } from "#host/relay/identity/keys.ts";
import type { AppMessage } from "#host/relay/messages.ts";
import type { InboundFrame } from "#host/relay/transport/frames.ts";
import type { MobileCloud } from "./services/mobile-cloud.ts";

type Payload = Record<string, unknown>;

/** A controller with one session, at the other end of the local relay. */
export class TestPhone {
  readonly deviceId = `phone-${randomUUID().slice(0, 8)}`;
  readonly sessionId = randomUUID();
  readonly keys = generateIdentityKeys();
  readonly received: (AppMessage & { payload: Payload })[] = [];
  readonly #cloud: MobileCloud;

  constructor(cloud: MobileCloud) {
    this.#cloud = cloud;
    cloud.on("frame", ({ targetDeviceId, ciphertext }) => {
      if (targetDeviceId !== this.deviceId) return;
      this.received.push(decryptE2eeEnvelope(ciphertext, this.#key) as (typeof this.received)[0]);
    });
  }

  requestPairing(): string {
    const { deviceId, keys } = this;
    const { encryptionPublicKey } = keys;
    return this.#cloud.requestPairing({ deviceId, name: "Ada's phone", encryptionPublicKey });
  }

  /** A frame that is not sent yet. Its packet id is also the id of the message in it. */
  frame(messageType: string, payload: object = {}, sentAt = new Date()) {
    const messageId = randomUUID();
    const message = { protocolVersion: 1, messageId, messageType, sentAt, payload };
    return {
      packetId: messageId,
      sessionId: this.sessionId,
      sourceDeviceId: this.deviceId,
      sourceEncryptionPublicKey: this.keys.encryptionPublicKey,
      ciphertext: encryptE2eeEnvelope(message, this.#key),
    } satisfies InboundFrame;
  }

  /** Returns the id of the message. */
  send(messageType: string, payload?: object): string {
    const frame = this.frame(messageType, payload);
    this.#cloud.deliverToHost(frame);
    return frame.packetId;
  }

  /** Returns the payload of the reply. */
  request(messageType: string, payload?: object): Promise<Payload> {
    return this.waitFor({ correlationId: this.send(messageType, payload) });
  }

  /** Returns the payload of the first message with these fields. */
  waitFor(fields: Filter): Promise<Payload> {
    return vi.waitUntil(() => this.payloads(fields)[0], { interval: 10 });
  }

  payloads({ correlationId, messageType }: Filter): Payload[] {
    return this.received
      .filter((message) => !correlationId || message.correlationId === correlationId)
      .filter((message) => !messageType || message.messageType === messageType)
      .map(({ payload }) => payload);
  }

  /** Sends a prompt, and returns its end with the text that the chunks add up to. */
  async prompt(payload: object): Promise<Payload> {
    const correlationId = this.send("chat.prompt", payload);
    const end = await this.waitFor({ correlationId, messageType: "chat.response.end" });
    const text = this.payloads({ correlationId, messageType: "chat.response.chunk" }).reduce(
      (before, { delta, text: whole }) =>
        typeof delta === "string" ? before + delta : String(whole),
      "",
    );
    return { ...end, text };
  }

  terminalText(): string {
    return this.payloads({ messageType: "terminal.output" })
      .map(({ text }) => text)
      .join("");
  }

  get #key(): Buffer {
    return deriveSessionKey(this.keys.encryptionPrivateKey, this.#cloud.hostPublicKey);
  }
}

type Filter = Partial<Pick<AppMessage, "correlationId" | "messageType">>;
