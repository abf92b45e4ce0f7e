// The relay is not trusted: a frame's sender, session and key are only its word until checked here.
import { randomUUID } from "node:crypto";
import { authError, ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppMessage, type ReceivedMessage, receivedMessageSchema } from "../messages.ts";
import type { InboundFrame, OutboundFrame } from "../transport/frames.ts";
import { decryptE2eeEnvelope, encryptE2eeEnvelope } from "./envelope.ts";
import type { StoredGrant } from "./identity-file.ts";
import type { KeyStore } from "./key-store.ts";
import { deriveSessionKey, isSameKey } from "./keys.ts";

const log = createLogger("morvint-e2ee");

const defaultLifetimeMs = 2 * 60_000;

interface E2eeSession {
  peerDeviceId: string;
  peerPublicKey: string;
  sessionKey: Buffer;
  outboundSequence: number;
}

/** Sessions exist in memory only. */
export class E2eeSessionManager {
  readonly #keyStore: KeyStore;
  readonly #sessions = new Map<string, E2eeSession>();
  /** By controller, not by session: all sessions of a controller have the same key. */
  readonly #seenIds = new Map<string, Set<string>>();
  /** By grant. The ids of earlier runs are gone, but not the time of their newest message. */
  readonly #beforeThisRun = new Map<string, number>();

  constructor(keyStore: KeyStore) {
    this.#keyStore = keyStore;
  }

  /** The sessions whose controllers are admitted at this moment. */
  admittedSessionIds(): string[] {
    return [...this.#sessions]
      .filter(([, { peerDeviceId }]) => this.#keyStore.isControllerAllowed(peerDeviceId))
      .map(([sessionId]) => sessionId);
  }

  /** A frame that is refused changes nothing: it neither opens a session nor binds a key. */
  decryptInboundFrame(frame: InboundFrame): ReceivedMessage {
    const { sessionId, sourceDeviceId } = frame;
    if (!sourceDeviceId)
      throw new VelkrinStudioError("Inbound frame missing sourceDeviceId", ErrorKind.Validation);
    const grant = this.#requireGrant(sourceDeviceId);
    const session = this.#sessions.get(sessionId) ?? this.#deriveSession(frame, sourceDeviceId);
    if (session.peerDeviceId !== sourceDeviceId)
      throw authError(`Session ${sessionId} belongs to another controller.`);
    const { encryptionPublicKey = session.peerPublicKey } = grant;
    if (!isSameKey(encryptionPublicKey, session.peerPublicKey))
      throw authError(`Controller device ${sourceDeviceId} was paired with another key.`);

    const message = receivedMessageSchema.parse(decrypt(frame, session));
    const lastMessageAt = this.#acceptOnce(message, grant);
    this.#keyStore.addOrUpdateGrant({ ...grant, encryptionPublicKey, lastMessageAt });
    if (!this.#sessions.has(sessionId))
      log.info(`Registered E2EE session ${sessionId} for peer ${sourceDeviceId}`);
    this.#sessions.set(sessionId, session);
    return message;
  }

  /** Throws for a controller that is no longer admitted. */
  encryptOutboundMessage(
    sessionId: string,
    message: AppMessage,
    lifetimeMs = defaultLifetimeMs,
  ): OutboundFrame {
    const session = this.#sessions.get(sessionId);
    if (!session) {
      const text = `Cannot encrypt message: session ${sessionId} not found`;
      throw new VelkrinStudioError(text, ErrorKind.Precondition);
    }
    this.#requireGrant(session.peerDeviceId);
    // Both directions have the same key, so the relay could send a reply back as a request.
    if (message.kind === "response") this.#seenIdsOf(session.peerDeviceId).add(message.messageId);
    return {
      type: "data",
      packetId: randomUUID(),
      targetDeviceId: session.peerDeviceId,
      sessionId,
      sequence: ++session.outboundSequence,
      expiresAt: new Date(Date.now() + lifetimeMs).toISOString(),
      ciphertext: encryptE2eeEnvelope(message, session.sessionKey),
    };
  }

  #requireGrant(deviceId: string): StoredGrant {
    const grant = this.#keyStore.findActiveGrant(deviceId);
    if (grant) return grant;
    throw authError(`Controller device ${deviceId} does not have an active approved grant.`);
  }

  #deriveSession(frame: InboundFrame, peerDeviceId: string): E2eeSession {
    const peerPublicKey = frame.sourceEncryptionPublicKey;
    const ownKey = this.#keyStore.getEncryptionPrivateKey();
    if (!peerPublicKey || !ownKey) {
      const text = `Active E2EE session not found for sessionId: ${frame.sessionId}`;
      throw new VelkrinStudioError(text, ErrorKind.Precondition);
    }
    const sessionKey = deriveSessionKey(ownKey, peerPublicKey);
    return { peerDeviceId, peerPublicKey, sessionKey, outboundSequence: 0 };
  }

  /** Refuses a replay, and returns the time of the controller's newest message. */
  #acceptOnce({ messageId, sentAt }: ReceivedMessage, grant: StoredGrant): number {
    const { grantId, controllerDeviceId, lastMessageAt = 0 } = grant;
    const beforeThisRun = this.#beforeThisRun.get(grantId) ?? lastMessageAt;
    this.#beforeThisRun.set(grantId, beforeThisRun);
    const seenIds = this.#seenIdsOf(controllerDeviceId);
    const time = Date.parse(sentAt ?? "");
    if (seenIds.has(messageId) || time <= beforeThisRun)
      throw authError(`Message ${messageId} was received before, or is older than its pairing.`);
    seenIds.add(messageId);
    return time > lastMessageAt ? time : lastMessageAt;
  }

  #seenIdsOf(controllerDeviceId: string): Set<string> {
    const ids = this.#seenIds.get(controllerDeviceId) ?? new Set();
    this.#seenIds.set(controllerDeviceId, ids);
    return ids;
  }
}

function decrypt({ ciphertext }: InboundFrame, { sessionKey }: E2eeSession): unknown {
  try {
    return decryptE2eeEnvelope(ciphertext, sessionKey);
  } catch (cause) {
    const text = `E2EE decryption failed: ${errorMessage(cause)}`;
    throw new VelkrinStudioError(text, ErrorKind.Validation, { cause });
  }
}
