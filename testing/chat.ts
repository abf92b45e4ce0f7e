/*
 * Drives one chat through the requests of a test window, and follows it through the events that
 * come back. Snapshots are collected in order, while chunks replace or patch the shown messages.
 * Both wake the checks that `until` has registered, and `send`, `changeQueue` and `shows` wait by
 * these. Commands go out through `dispatch`, which quotes the revision of the latest snapshot, so
 * a chat needs its first snapshot before it can send anything.
 */
import { randomUUID } from "node:crypto";
import { type ChatResponseChunk, chatStreamContract } from "#bridge/contracts/chat-stream.ts";
import { chatContracts, type ChatMessage } from "#bridge/contracts/chat.ts";
import {
  distributedMachineContracts,
  distributedMachineEvents,
} from "#bridge/contracts/distributed-machine.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import type { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import {
  type ChatStreamIntent,
  type ChatStreamSnapshot,
  chatStreamWindowMachine,
  type ChatTurnCompletion,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import {
  applyPatch,
  type HashedText,
  hashText,
} from "#bridge/shared/chat-turns/streaming-patch.ts";
import type { RemoteSnapshotEnvelope } from "#bridge/shared/remote-protocol/records.ts";
import { sealChatTurn } from "#host/chat/turns/turn-records.ts";

/** Such as `requestedChatMode`, `attachments` or `redo`. */
export type TurnOptions = Partial<Omit<ChatTurnIntent, "payloadHash">>;

type QueueIntent = Extract<ChatStreamIntent, { mutationId: string }>;
/**
 * The condition is always true, but makes the type apply to each member of the union by itself. A
 * plain `Omit` on the union would keep only the keys that all its members share. `changeQueue`
 * fills in the two fields left out here.
 */
type QueueChange<Intent = QueueIntent> = Intent extends unknown
  ? Omit<Intent, "mutationId" | "expectedQueueRevision">
  : never;

/** A chat as one window of `startTestHost` follows it. */
export class TestChat {
  /** What the window shows: the last whole list that it received, with every patch since. */
  shown: ChatMessage[] = [];
  /** Oldest first. */
  readonly snapshots: ChatStreamSnapshot[] = [];
  readonly id: number;
  readonly #window: TestWindow;
  readonly #address;
  /**
   * The text of a message after its latest patch, with its hash, so that the next patch needn't
   * hash the whole text again. The key is the message object: one that arrives in a new list
   * starts from its own content.
   */
  readonly #hashed = new WeakMap<ChatMessage, HashedText>();
  readonly #watchers = new Set<() => void>();

  static async open(window: TestWindow, chatId: number): Promise<TestChat> {
    const chat = new TestChat(window, chatId);
    const interest = { kind: "chat-chunk", chatId } as const;
    await window.request(windowInfrastructureContracts.attachInterest, interest);
    // The answer to the subscription is itself the first snapshot, and goes the same way as those
    // that arrive as events.
    chat.#takeSnapshot(await window.request(distributedMachineContracts.subscribe, chat.#address));
    return chat;
  }

  private constructor(window: TestWindow, chatId: number) {
    this.id = chatId;
    this.#window = window;
    const { id: machineId, remote } = chatStreamWindowMachine;
    this.#address = { protocolVersion: remote.protocolVersion, machineId, encodedKey: { chatId } };
    // Listening begins before `open` makes its first request, so that nothing sent meanwhile is
    // missed.
    window.listen(distributedMachineEvents.snapshot.channel, (payload) =>
      this.#takeSnapshot(payload as RemoteSnapshotEnvelope),
    );
    window.listen(chatStreamContract.events.chunk.channel, (payload) =>
      this.#takeChunk(payload as ChatResponseChunk),
    );
  }

  get snapshot(): ChatStreamSnapshot {
    // There is one as soon as `open` has returned, and the private constructor leaves callers no
    // other way to a chat.
    return this.snapshots.at(-1)!;
  }

  /** Sends a prompt and waits for the end of its turn, whatever the outcome. */
  async send(prompt: string, options?: TurnOptions): Promise<ChatTurnCompletion> {
    return this.completionOf(await this.submit(prompt, options));
  }

  /** Returns as soon as the host has the turn. */
  async submit(prompt: string, options: TurnOptions = {}): Promise<ChatTurnIntent> {
    const intent = sealChatTurn({
      schemaVersion: 1,
      intentId: randomUUID(),
      chatId: this.id,
      invocationRef: { kind: "chat-stream", entityKey: this.id, operationId: randomUUID() },
      prompt,
      ...options,
    });
    await this.dispatch({ type: "SUBMIT", intent });
    return intent;
  }

  /**
   * Looks through all snapshots, not just the latest: each names one completion, which that of a
   * later turn may have replaced. For a turn that is already over it resolves at once.
   */
  completionOf({ intentId }: Pick<ChatTurnIntent, "intentId">): Promise<ChatTurnCompletion> {
    return this.until(
      () =>
        this.snapshots.find(({ lastCompletion }) => lastCompletion?.intentId === intentId)
          ?.lastCompletion,
    );
  }

  async cancel(): Promise<void> {
    await this.dispatch({ type: "CANCEL", invocationRef: this.snapshot.invocationRef! });
  }

  /** Returns the host's refusal, if any. */
  async changeQueue(change: QueueChange): Promise<string | undefined> {
    const edit = { mutationId: randomUUID(), expectedQueueRevision: this.snapshot.queueRevision };
    await this.dispatch({ ...change, ...edit });
    // The receipt says nothing of what became of the edit. That stands in a snapshot whose last
    // mutation bears this id.
    await this.until(() => this.snapshot.lastQueueMutation?.mutationId === edit.mutationId);
    return this.snapshot.lastQueueMutation?.error;
  }

  async dispatch(encodedEvent: ChatStreamIntent): Promise<void> {
    const receipt = await this.#window.request(distributedMachineContracts.dispatch, {
      ...this.#address,
      messageId: randomUUID(),
      expectedRevision: this.snapshot.revision,
      encodedEvent,
    });
    // Throwing here ends the test at the refused event, instead of leaving it to wait for a
    // snapshot that may never come.
    if (receipt.kind !== "applied") throw new Error(`${receipt.kind}: ${String(receipt.reason)}`);
  }

  /** As the database holds it. */
  load() {
    return this.#window.request(chatContracts.getChat, this.id);
  }

  /** The stored text of every message. */
  async texts(): Promise<string[]> {
    return (await this.load()).messages.map(({ content }) => content);
  }

  /** The stored text of the last message. */
  async answer(): Promise<string> {
    return (await this.texts()).at(-1) ?? "";
  }

  /** Waits until the streaming answer holds the text. */
  async shows(text: string): Promise<void> {
    await this.until(() => this.shown.at(-1)?.content.includes(text));
  }

  /** Checks now, and after every snapshot and chunk. */
  until<T>(find: () => T | false | null | undefined): Promise<T> {
    // There is no time limit here: a condition that never holds leaves the promise pending. Falsy
    // results such as 0 or an empty string count as not found yet.
    return new Promise((resolve) => {
      const check = () => {
        const found = find();
        if (!found) return;
        this.#watchers.delete(check);
        resolve(found);
      };
      // Added before the first check, which removes it again if the condition already holds. The
      // other way round, a fulfilled check would stay in the set.
      this.#watchers.add(check);
      check();
    });
  }

  #takeSnapshot({ machineId, encodedState }: RemoteSnapshotEnvelope): void {
    const snapshot = encodedState as ChatStreamSnapshot;
    if (machineId !== this.#address.machineId || snapshot.chatId !== this.id) return;
    this.snapshots.push(snapshot);
    for (const check of this.#watchers) check();
  }

  #takeChunk({ chatId, messages, streamingMessageId, streamingPatch }: ChatResponseChunk): void {
    if (chatId !== this.id) return;
    // A chunk without a list keeps the present one, whose message is then changed in place.
    this.shown = messages ?? this.shown;
    const message = this.shown.find(({ id }) => id === streamingMessageId);
    if (message && streamingPatch) {
      const copy = this.#hashed.get(message) ?? hashText(message.content);
      // Where the patch yields nothing, this text takes the place of the answer, so that a test
      // sees the mismatch rather than an old text that looks right.
      const patched = applyPatch(copy, streamingPatch) ?? hashText("(drifted)");
      this.#hashed.set(message, patched);
      message.content = patched.text;
    }
    for (const check of this.#watchers) check();
  }
}
