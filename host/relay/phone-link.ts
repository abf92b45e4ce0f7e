import { setTimeout } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isApprovalWaiting, type MissionApprovalRequest } from "#host/agent/missions/approvals.ts";
import { createLogger } from "#host/base/logging.ts";
import type { LocalEngine } from "./engine/local-engine.ts";
import type { KeyStore } from "./identity/key-store.ts";
import { E2eeSessionManager } from "./identity/sessions.ts";
import { type AppMessage, buildMessage } from "./messages.ts";
import type { InboundFrame } from "./transport/frames.ts";
import type { RelayClient } from "./transport/relay-client.ts";

const log = createLogger("morvint-bridge");

const retryPausesMs = [250, 500];
const approvalLifetimeMs = 10 * 60_000;

/** Carries messages between the relay and the engine, and mission approvals to the phones. */
export class PhoneLink {
  readonly #keyStore: KeyStore;
  readonly #relay: RelayClient;
  readonly #engine: LocalEngine;
  readonly #sessions: E2eeSessionManager;
  /** The approvals that no phone has received yet, by their id. */
  readonly #heldApprovals = new Map<string, MissionApprovalRequest>();

  constructor(keyStore: KeyStore, relay: RelayClient, engine: LocalEngine) {
    this.#keyStore = keyStore;
    this.#relay = relay;
    this.#engine = engine;
    this.#sessions = new E2eeSessionManager(keyStore);
  }

  /** Frames are handled side by side, so an approval gets through while a prompt waits for it. */
  async handleInboundFrame(frame: InboundFrame): Promise<void> {
    const { sessionId, packetId } = frame;
    try {
      const request = this.#sessions.decryptInboundFrame(frame);
      const send = (message: AppMessage) => this.#sendWithRetries(sessionId, message);
      this.sendHeldApprovals();
      const reply = await this.#engine.handleMessage(request, send);
      if (reply) await this.#send(sessionId, reply);
    } catch (error) {
      log.error(`Error processing inbound relay data frame ${packetId}:`, errorMessage(error));
    }
  }

  async broadcastApprovalPending(approval: MissionApprovalRequest): Promise<void> {
    const message = buildMessage("event", "approval.pending", approval);
    this.#heldApprovals.set(approval.approvalId, approval);
    const results = await Promise.allSettled(
      this.#sessions
        .admittedSessionIds()
        .map((sessionId) => this.#send(sessionId, message, approvalLifetimeMs)),
    );
    if (results.some(({ status }) => status === "fulfilled"))
      this.#heldApprovals.delete(approval.approvalId);
  }

  /** For a moment when a phone can be reached again. By now, some may be decided, or their time may be up. */
  sendHeldApprovals(): void {
    for (const approval of this.#heldApprovals.values()) {
      if (isApprovalWaiting(approval.approvalId)) void this.broadcastApprovalPending(approval);
      else this.#heldApprovals.delete(approval.approvalId);
    }
  }

  async #send(sessionId: string, message: AppMessage, lifetimeMs?: number): Promise<void> {
    const frame = this.#sessions.encryptOutboundMessage(sessionId, message, lifetimeMs);
    await this.#relay.sendDataFrame(frame);
  }

  /**
   * Every attempt sends the same frame, so that the relay can tell a repetition. While there is no
   * connection they wait for the next one: a phone must not miss the end of its answer.
   */
  async #sendWithRetries(sessionId: string, message: AppMessage): Promise<void> {
    const frame = this.#sessions.encryptOutboundMessage(sessionId, message);
    for (const pauseMs of retryPausesMs) {
      try {
        await this.#relay.sendDataFrame(frame);
        return;
      } catch (error) {
        log.warn(`Relay stream delivery failed; retrying in ${pauseMs}ms`);
        do await setTimeout(pauseMs);
        while (!this.#relay.isConnected() && Date.now() < Date.parse(frame.expiresAt));
        if (!this.#keyStore.isControllerAllowed(frame.targetDeviceId)) throw error;
      }
    }
    await this.#relay.sendDataFrame(frame);
  }
}
