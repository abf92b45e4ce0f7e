import { type ChatResponseChunk, chatStreamContract } from "#bridge/contracts/chat-stream.ts";
import { miscEvents } from "#bridge/contracts/misc.ts";
import { broadcastToWindows, safeSend } from "#bridge/host/broadcast.ts";
import { chatChunkFanout } from "#bridge/host/payload-fanout.ts";
import type { ChatResponseEnd, ChatStreamRequest } from "#bridge/shared/chat-turns/request.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";

type TurnIdentity = Pick<ChatStreamRequest, "chatId" | "invocationRef" | "streamId">;

/** How a turn ended. One that failed may have changed files all the same. */
export type TurnResult = Omit<ChatResponseEnd, keyof TurnIdentity> & { error?: string };
export type TurnOutcome = TurnIdentity & TurnResult;

export interface TurnListeners {
  /** The window that started the turn, or shows it in that one's place. */
  sender?: WindowEndpoint;
  /** Receives every chunk of the turn, with or without a window. */
  onChunk?(chunk: ChatResponseChunk): void;
}

const { chunk, end, error: failure } = chatStreamContract.events;

/** What one turn tells its window, and the other windows that follow its chat. */
export class TurnEvents {
  readonly #identity: TurnIdentity;
  readonly #listeners: TurnListeners;
  readonly #interest: { kind: "chat-chunk"; chatId: number };
  #notice = "";

  constructor({ chatId, invocationRef, streamId }: TurnIdentity, listeners: TurnListeners) {
    this.#identity = { chatId, invocationRef, streamId };
    this.#listeners = listeners;
    this.#interest = { kind: "chat-chunk", chatId };
  }

  start(): void {
    const { sender } = this.#listeners;
    if (sender) chatChunkFanout.attachLive(sender.id, this.#interest);
    // Every window that shows the chat drops the to-do list of the turn before.
    broadcastToWindows(miscEvents.chatStreamStart.channel, this.#identity);
  }

  sendChunk(fields: Omit<ChatResponseChunk, keyof TurnIdentity>): void {
    const payload = { ...this.#identity, ...fields };
    this.#listeners.onChunk?.(payload);
    chatChunkFanout.sendImmediate(this.#interest, payload);
  }

  /** Shows a text beside the answer, in which it would stay, until the next one replaces it. */
  showNotice(content: string): void {
    this.#notice = content;
    this.sendChunk({ streamingPreview: { content } });
  }

  get notice(): string {
    return this.#notice;
  }

  /** For a stream that is paced by one window's acknowledgements. */
  sendChunkToSender(fields: Omit<ChatResponseChunk, keyof TurnIdentity>): void {
    const payload = { ...this.#identity, ...fields };
    this.#listeners.onChunk?.(payload);
    this.#send(chunk.channel, payload);
  }

  sendCompactionComplete(backupPath: string): void {
    const { chatId } = this.#identity;
    this.#send(miscEvents.chatCompactionComplete.channel, { chatId, backupPath });
  }

  /** Sends exactly one of the end and the error. */
  finish(result: TurnResult): TurnOutcome {
    const { error, warningMessages } = result;
    const outcome = { ...this.#identity, ...result };
    if (error === undefined) this.#send(end.channel, outcome);
    else this.#send(failure.channel, { ...this.#identity, error, warningMessages });
    this.#send(miscEvents.chatStreamEnd.channel, { chatId: outcome.chatId });
    const { sender } = this.#listeners;
    if (sender) chatChunkFanout.releaseLive(sender.id, this.#interest);
    return outcome;
  }

  #send(channel: string, payload: unknown): void {
    safeSend(this.#listeners.sender, channel, payload);
  }
}
