import type { ChatStreamInvocationRef } from "#bridge/shared/chat-turns/request.ts";
import {
  type ChatStreamIntent,
  type ChatStreamSnapshot,
  type ChatStreamWindowTypes,
  type ChatTurnAcceptance,
  type ChatTurnCompletion,
  isChatIdle,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import {
  type ChatTurnIntent,
  type ChatTurnIntentOwner,
  type ChatTurnPayload,
  hashChatTurnPayload,
} from "#bridge/shared/chat-turns/intent.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createInvocationRef, type IdSource } from "#bridge/shared/invocation-ref.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import type { RemoteActorStore } from "#ui/machines/remote-actor-store.ts";
import { type ChatAttachment, encodeAttachments } from "./attachments.ts";

/** How a submitted turn ended for whoever submitted it. */
interface ChatTurnSettlement {
  success: boolean;
  /** The turn waits behind another one; its end is not told. */
  queued?: boolean;
  /** The turn used up its steps, and the chat's queue waits for the user. */
  pausedByStepLimit?: boolean;
}

type TurnOptions = Pick<
  ChatTurnIntent,
  | "redo"
  | "selectedComponents"
  | "requestedChatMode"
  | "planAcceptInNewChat"
  | "includePlannerTasks"
  | "isSpoken"
>;

export interface ChatSubmitRequest extends TurnOptions {
  chatId: number;
  prompt: string;
  attachments?: readonly ChatAttachment[];
  owner?: ChatTurnIntentOwner;
  onAccepted?(): void;
  /** The host refused the turn. */
  onAcceptanceRejected?(message: string): void;
  /** The turn did not reach the host. */
  onAcceptanceError?(error: unknown): void;
  /** Called once, unless the chat goes first. */
  onSettled?(settlement: ChatTurnSettlement): void;
}

export type ChatStreamEvent =
  | { type: "submit"; request: ChatSubmitRequest }
  | { type: "cancel" }
  | { type: "external-error"; error: string };

type QueueIntent = Extract<ChatStreamIntent, { mutationId: string }>;
type WithoutMutation<Intent> = Intent extends unknown
  ? Omit<Intent, "mutationId" | "expectedQueueRevision">
  : never;
/** What a view can do to the turns that wait. */
export type ChatQueueChange = WithoutMutation<QueueIntent>;

interface Submission {
  readonly intentId: string;
  readonly invocationRef: ChatStreamInvocationRef;
  readonly request: ChatSubmitRequest;
  /** Keeps the chat in view until the turn has ended. */
  readonly interest: { ready: Promise<void>; release(): void };
  isAccepted: boolean;
}

/** The turns of one chat, as this window sees and starts them. */
export class ChatStream {
  readonly #chatId: number;
  readonly #actor: RemoteActorStore<ChatStreamWindowTypes>;
  readonly #ids: IdSource;
  readonly #onFinished: (turn: ChatTurnCompletion) => void;
  readonly #listeners = new Set<{ notify: () => void }>();
  /** By intent, in the order in which they were made. */
  readonly #submissions = new Map<string, Submission>();
  /** Ends when all submissions so far have been sent: the host gets them in their order. */
  #deliveries = Promise.resolve();
  #interests = 0;
  #queueChanges = Promise.resolve();
  /** The revisions of the queue that this window has made. */
  readonly #ownRevisions = new Set<number>();
  #unfollow = () => {};
  /** Several interests may share one answer of the host. */
  #lastReady: Promise<void> | null = null;
  /** The intents whose end of admission and of work was noticed last. */
  #lastAcceptedId: string | null = null;
  #lastFinishedId: string | null | undefined;
  #admitting: {
    base: ChatStreamSnapshot;
    submission: Submission;
    shown: ChatStreamSnapshot;
  } | null = null;

  constructor(
    chatId: number,
    actor: RemoteActorStore<ChatStreamWindowTypes>,
    ids: IdSource,
    onFinished: (turn: ChatTurnCompletion) => void,
  ) {
    this.#chatId = chatId;
    this.#actor = actor;
    this.#ids = ids;
    this.#onFinished = onFinished;
  }

  /** The host's latest snapshot; a turn that the host has not answered yet shows as admitted. */
  getSnapshot(): ChatStreamSnapshot {
    const base = this.#actor.getSnapshot();
    const submission = isChatIdle(base)
      ? [...this.#submissions.values()].find(({ isAccepted }) => !isAccepted)
      : undefined;
    if (!submission) {
      this.#admitting = null;
      return base;
    }
    if (this.#admitting?.base !== base || this.#admitting.submission !== submission) {
      const { invocationRef } = submission;
      const capabilities = { ...base.capabilities, canCancel: true };
      const shown = {
        ...base,
        phase: "admitting",
        invocationRef,
        error: null,
        capabilities,
      } as const;
      this.#admitting = { base, submission, shown };
    }
    return this.#admitting.shown;
  }

  /** Whether no other turn has begun or ended since. */
  isStillAt({ invocationRef: { operationId } }: ChatTurnCompletion): boolean {
    const { invocationRef, lastCompletion } = this.getSnapshot();
    return [invocationRef, lastCompletion?.invocationRef].every(
      (one) => !one || one.operationId === operationId,
    );
  }

  subscribe(listener: () => void): () => void {
    const { release } = this.#follow();
    const subscription = { notify: listener };
    this.#listeners.add(subscription);
    return () => {
      this.#listeners.delete(subscription);
      release();
    };
  }

  /** Failures show as toasts. */
  send(event: ChatStreamEvent): void {
    if (event.type === "submit") {
      this.submit(event.request);
    } else if (event.type === "external-error") {
      void this.#command(
        { type: "REPORT_ERROR", error: event.error },
        phrase("home:machines.reportFailed"),
      );
    } else void this.#cancel();
  }

  async #cancel(): Promise<void> {
    const { invocationRef } = this.getSnapshot();
    // The host must know the turn, which may have large files.
    if (this.#admitting) await this.#deliveries;
    const isRunning = () => {
      const { invocationRef: current, capabilities } = this.getSnapshot();
      return capabilities.canCancel && current?.operationId === invocationRef?.operationId;
    };
    if (!invocationRef || !isRunning()) return;
    const failure = phrase("home:machines.cancelFailed");
    await this.#command({ type: "CANCEL", invocationRef }, failure, isRunning);
  }

  /** Tells by the request's callbacks what becomes of the turn. */
  submit(request: ChatSubmitRequest): void {
    const { owner } = request;
    const submission: Submission = {
      intentId:
        owner?.kind === "user-input-follow-up" ? owner.requestId : this.#ids.next("chat-turn"),
      invocationRef: createInvocationRef("chat-stream", this.#chatId, this.#ids),
      request,
      interest: this.#follow(),
      isAccepted: false,
    };
    this.#submissions.set(submission.intentId, submission);
    this.#notify();
    const deliver = () => this.#deliver(submission);
    this.#deliveries = this.#deliveries.then(deliver, deliver);
  }

  /** Fails when somebody else has changed the queue since the user saw it. */
  changeQueue(
    change: ChatQueueChange,
    seenRevision = this.getSnapshot().queueRevision,
  ): Promise<void> {
    const make = () => this.#changeQueue(change, seenRevision);
    // The host takes one change after the other.
    const made = this.#queueChanges.then(make, make);
    this.#queueChanges = made;
    return made;
  }

  async #changeQueue(change: ChatQueueChange, seenRevision: number): Promise<void> {
    let expectedQueueRevision = seenRevision;
    while (this.#ownRevisions.has(expectedQueueRevision + 1)) expectedQueueRevision++;
    const mutationId = this.#ids.next("chat-queue");
    const outcome = this.#waitForQueueChange(mutationId);
    try {
      // The host takes such an intent only from a window that is up to date.
      await this.#actor.resync();
      const receipt = await this.#actor.dispatch({ ...change, mutationId, expectedQueueRevision });
      if (receipt.kind !== "applied") {
        await this.#actor.resync();
        if (this.#isRemoved(change)) return;
        const isConflict = receipt.kind === "ignored" || receipt.reason === "revision-conflict";
        throw new Error(
          String(
            isConflict
              ? phrase("home:machines.queueChangedElsewhere")
              : phrase("home:machines.queueRequestRejected", { reason: receipt.reason }),
          ),
        );
      }
      const { outcome: kind, error } = await outcome.promise;
      if (kind === "rejected" && !this.#isRemoved(change))
        throw new Error(error ?? String(phrase("home:machines.queueChangeRejected")));
      if (kind === "applied") this.#ownRevisions.add(expectedQueueRevision + 1);
    } finally {
      outcome.stop();
    }
  }

  /** Another window was faster to remove it. */
  #isRemoved(change: ChatQueueChange): boolean {
    if (change.type !== "REMOVE_QUEUE_ENTRY") return false;
    return !this.getSnapshot().queue.some(({ itemId }) => itemId === change.itemId);
  }

  /** Nobody is notified of this chat any more. */
  dispose(): void {
    for (const { interest } of this.#submissions.values()) interest.release();
    this.#submissions.clear();
    this.#listeners.clear();
    this.#unfollow();
  }

  /** Keeps the chat in view. `ready` ends when this window knows its state. */
  #follow(): { ready: Promise<void>; release(): void } {
    if (this.#interests === 0) {
      // Where others hold the store, the next snapshot is not the first, and may end a turn.
      const { state, snapshot } = this.#actor.getView();
      if (snapshot.kind === "available" && this.#lastFinishedId === undefined) this.#notice(state);
      this.#unfollow = this.#actor.subscribe(() => this.#receive());
    }
    this.#interests += 1;
    const { ready, release } = this.#actor.retain();
    if (ready !== this.#lastReady)
      ready.catch((error: unknown) =>
        console.error("[chat-stream] Remote bootstrap failed", error),
      );
    this.#lastReady = ready;
    let held = true;
    return {
      ready,
      release: () => {
        if (!held) return;
        held = false;
        release();
        this.#interests -= 1;
        if (this.#interests === 0) this.#unfollow();
      },
    };
  }

  #receive(): void {
    const { state, snapshot } = this.#actor.getView();
    if (snapshot.kind === "available") this.#notice(state);
    this.#notify();
  }

  /** Acts on what is new in a snapshot of the host. */
  #notice({ lastAcceptance, lastCompletion }: ChatStreamSnapshot): void {
    if (lastAcceptance && lastAcceptance.intentId !== this.#lastAcceptedId) {
      this.#lastAcceptedId = lastAcceptance.intentId;
      this.#tellAcceptance(lastAcceptance);
    }
    const known = this.#lastFinishedId;
    this.#lastFinishedId = lastCompletion?.intentId ?? known ?? null;
    if (!lastCompletion || lastCompletion.intentId === known) return;
    // The end of a turn is no news for a window that has only now come to the chat.
    if (known === undefined && !this.#submissions.has(lastCompletion.intentId)) return;
    const { intentId, outcome, pausePromptQueue } = lastCompletion;
    this.#take(intentId)?.request.onSettled?.({
      success: outcome === "completed",
      pausedByStepLimit: pausePromptQueue,
    });
    this.#onFinished(lastCompletion);
  }

  #tellAcceptance({ intentId, acceptance, error }: ChatTurnAcceptance): void {
    const submission = this.#submissions.get(intentId);
    if (!submission) return;
    submission.isAccepted = true;
    const { request } = submission;
    if (acceptance === "queued") {
      this.#take(intentId);
      request.onSettled?.({ success: false, queued: true });
    } else if (acceptance === "rejected") {
      this.#take(intentId);
      request.onAcceptanceRejected?.(error ?? String(phrase("home:machines.submissionRejected")));
      request.onSettled?.({ success: false });
    } else request.onAccepted?.();
  }

  async #deliver(submission: Submission): Promise<void> {
    const { intentId, invocationRef, interest, request } = submission;
    const isWanted = () => this.#submissions.get(intentId) === submission;
    try {
      if (!isWanted()) return;
      await interest.ready;
      const { attachments = [], owner } = request;
      const payload: ChatTurnPayload = {
        schemaVersion: 1,
        intentId,
        chatId: this.#chatId,
        invocationRef,
        prompt: request.prompt,
        redo: request.redo,
        attachments: attachments.length > 0 ? await encodeAttachments(attachments) : undefined,
        selectedComponents: request.selectedComponents ?? [],
        requestedChatMode: request.requestedChatMode,
        userInputRequestId: owner?.kind === "user-input-follow-up" ? owner.requestId : undefined,
        planAcceptInNewChat: request.planAcceptInNewChat,
        includePlannerTasks: request.includePlannerTasks,
        isSpoken: request.isSpoken,
        owner,
      };
      const payloadHash = await hashChatTurnPayload(payload);
      if (!isWanted()) return;
      const receipt = await this.#actor.dispatch({
        type: "SUBMIT",
        intent: { ...payload, payloadHash },
      });
      if (receipt.kind !== "applied") {
        const reason = String(receipt.reason);
        throw new Error(String(phrase("home:machines.submissionRejectedBecause", { reason })));
      }
    } catch (error) {
      if (!isWanted()) return;
      this.#take(intentId);
      this.#notify();
      request.onAcceptanceError?.(error);
      request.onSettled?.({ success: false });
    }
  }

  #take(intentId: string): Submission | undefined {
    const submission = this.#submissions.get(intentId);
    this.#submissions.delete(intentId);
    submission?.interest.release();
    return submission;
  }

  #waitForQueueChange(mutationId: string) {
    const { promise, resolve } =
      Promise.withResolvers<NonNullable<ChatStreamSnapshot["lastQueueMutation"]>>();
    const stop = this.subscribe(() => {
      const { lastQueueMutation } = this.#actor.getSnapshot();
      if (lastQueueMutation?.mutationId === mutationId) resolve(lastQueueMutation);
    });
    return { promise, stop };
  }

  async #command(
    intent: ChatStreamIntent,
    failure: Phrase,
    isStillWanted = () => true,
  ): Promise<void> {
    try {
      const { kind } = await this.#actor.dispatch(intent);
      if (kind === "applied") return;
      // An answer may have ended in the moment in which the user stopped it.
      await this.#actor.resync();
      // Not translated: a fault of the program.
      if (isStillWanted()) throw new Error(`Remote command was ${kind}`);
    } catch (error) {
      console.error(`[chat-stream] ${intent.type} failed`, error);
      showWarning(`${String(failure)}: ${errorMessage(error)}`);
    }
  }

  #notify(): void {
    for (const { notify } of this.#listeners) notify();
  }
}
