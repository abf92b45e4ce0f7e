import type { ChatStreamInvocationRef } from "#bridge/shared/chat-turns/request.ts";
import {
  chatActorKey,
  type ChatStreamSnapshot,
  chatStreamWindowMachine,
  type ChatTurnCompletion,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import { defaultIdSource, type IdSource } from "#bridge/shared/invocation-ref.ts";
import { KeyedStringStore } from "#ui/machines/keyed-string-store.ts";
import type { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { type ChatQueueChange, ChatStream, type ChatSubmitRequest } from "./chat-stream.ts";
import { type ChatStreamRuntimeDeps, showFinishedTurn } from "./finished-turn.ts";

export interface FinishedChatStream {
  chatId: number;
  invocationRef: ChatStreamInvocationRef;
  outcome: ChatTurnCompletion["outcome"];
  chatSummary?: string;
}

/** The turns of all chats, as this window sees and starts them. */
export class ChatStreamManager {
  readonly #client: RemoteMachineClient;
  readonly #ids: IdSource;
  readonly #streams = new Map<number, ChatStream>();
  /** What an answer will look like while it is being written; empty most of the time. */
  readonly previews = new KeyedStringStore();
  readonly #submitListeners = new Set<() => void>();
  readonly #finishedListeners = new Set<(turn: FinishedChatStream) => void>();
  #runtimeDeps: ChatStreamRuntimeDeps | null = null;

  constructor(client: RemoteMachineClient, ids = defaultIdSource) {
    this.#client = client;
    this.#ids = ids;
  }

  /** Without them, a finished turn changes nothing else in the window. */
  registerRuntimeDeps(deps: ChatStreamRuntimeDeps): void {
    this.#runtimeDeps = deps;
  }

  submit(request: ChatSubmitRequest): void {
    this.ensure(request.chatId).submit(request);
    for (const listener of this.#submitListeners) listener();
  }

  /** Is notified of every prompt that this window sends. */
  subscribeSubmit(listener: () => void): () => void {
    this.#submitListeners.add(listener);
    return () => void this.#submitListeners.delete(listener);
  }

  ensure(chatId: number): ChatStream {
    const known = this.#streams.get(chatId);
    if (known) return known;
    const actor = this.#client.actor(chatStreamWindowMachine, chatActorKey(chatId));
    const stream = new ChatStream(chatId, actor, this.#ids, (turn) => this.#finish(chatId, turn));
    this.#streams.set(chatId, stream);
    return stream;
  }

  /** Nothing for a chat that nobody in this window has asked for. */
  peek(chatId: number): ChatStream | undefined {
    return this.#streams.get(chatId);
  }

  getSnapshot(chatId: number): ChatStreamSnapshot {
    return this.ensure(chatId).getSnapshot();
  }

  getIsStreaming(chatId: number): boolean {
    return isChatStreamActive(this.getSnapshot(chatId));
  }

  dispatchQueueEvent(
    chatId: number,
    change: ChatQueueChange,
    expectedQueueRevision?: number,
  ): Promise<void> {
    return this.ensure(chatId).changeQueue(change, expectedQueueRevision);
  }

  /** Is notified of every turn that ends in a chat that this window follows. */
  subscribeStreamFinished(listener: (turn: FinishedChatStream) => void): () => void {
    this.#finishedListeners.add(listener);
    return () => void this.#finishedListeners.delete(listener);
  }

  setPreview(chatId: number, text: string): void {
    this.previews.set(chatId, text);
  }

  /** The chat was deleted. */
  readonly disposeKey = (chatId: number): void => {
    this.#streams.get(chatId)?.dispose();
    this.#streams.delete(chatId);
    this.previews.disposeKey(chatId);
  };

  dispose(): void {
    for (const stream of this.#streams.values()) stream.dispose();
    this.#streams.clear();
    this.#submitListeners.clear();
    this.#finishedListeners.clear();
    this.previews.dispose();
  }

  #finish(chatId: number, turn: ChatTurnCompletion): void {
    this.previews.clear(chatId);
    const isLatest = () => this.peek(chatId)?.isStillAt(turn) ?? false;
    if (this.#runtimeDeps) showFinishedTurn(chatId, turn, this.#runtimeDeps, isLatest);
    const { chatSummary, invocationRef, outcome } = turn;
    for (const listener of this.#finishedListeners)
      listener({ chatId, invocationRef, outcome, chatSummary });
  }
}

const busyPhases: readonly ChatStreamSnapshot["phase"][] = [
  "admitting",
  "streaming",
  "cancelling",
  "finalizing",
];

/** False where no chat is open. */
export function isChatStreamActive(state: ChatStreamSnapshot | null): boolean {
  return state !== null && busyPhases.includes(state.phase);
}
