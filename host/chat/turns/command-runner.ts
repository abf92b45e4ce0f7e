/*
 * Carries out the commands of a chat's state machine and answers with events. A turn is either
 * queued or admitted and run; its end is reported, the finalize command settles it in the records,
 * and the next queued intent can then be submitted like a new one. The queue lives in the records
 * and not here, so it is read afresh for each report. Expected failures become events, which lets
 * the machine move on instead of waiting for an answer.
 */
import { type ChatStreamCommand, isChatIdle } from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { requireChatAppId } from "#host/apps/app-records.ts";
import type { CommandRunner, MachineContext } from "#host/machines/definition.ts";
import type { RunChatStreamTurn } from "../stream/run-turn.ts";
import { isChatAvailable, whenChatAvailable } from "./holds.ts";
import {
  mutateChatQueue,
  persistQueuedTurn,
  readTurnQueue,
  registerStartingTurn,
  settleChatTurn,
  takeNextQueuedTurn,
} from "./turn-records.ts";
import { abortChatStreams } from "./running-streams.ts";
import type { ChatStreamTypes } from "./transition.ts";
import {
  publishChatTurnInvalidations,
  resolveChatUserInputEndpoint,
  turnChunkListeners,
} from "./turn-listeners.ts";

const logger = createLogger("chat_stream");

/**
 * Picks the command with the given type out of the union, so each function below sees just the
 * fields of its own command.
 */
type CommandOf<Type> = Extract<ChatStreamCommand, { type: Type }>;

/**
 * Reports through the actor's own `send`: a turn outlasts many other events, and the transition
 * itself ignores what comes too late.
 */
export function chatStreamCommandRunner(
  context: MachineContext<ChatStreamTypes>,
  runTurn: RunChatStreamTurn,
): CommandRunner<ChatStreamTypes> {
  const { chatId } = context.key;
  const { send } = context;
  // The id ties the report to the mutation that caused it; reports after other changes go without
  // one.
  const reportQueue = (mutationId?: string) =>
    send({ type: "QUEUE_MUTATED", mutationId, ...readTurnQueue(chatId) });

  function persistQueued(intent: ChatTurnIntent): void {
    const { intentId } = intent;
    try {
      // The result is either a replay of an intent that is already known or the details of its
      // place in the queue.
      const result = persistQueuedTurn(intent);
      if ("replay" in result) send({ type: "ADMISSION_REPLAYED", intentId, ...result.replay });
      else send({ type: "ADMISSION_QUEUED", intentId, ...result });
    } catch (error) {
      send({
        type: "ADMISSION_REJECTED",
        intentId,
        error: errorMessage(error),
        refusedByQueue: true,
      });
    }
  }

  /** Nothing waits before the turn is registered as running, so no cancellation can miss it. */
  async function admitAndStart({ intent, invocationRef }: CommandOf<"admit-and-start">) {
    const { intentId } = intent;
    let targetAppId: number;
    try {
      const replay = registerStartingTurn(intent);
      if (replay) send({ type: "ADMISSION_REPLAYED", intentId, ...replay });
      // An intent that was known only as queued now gets its turn and goes on. With any other
      // earlier acceptance the replay is the whole answer, and running it would do the work twice.
      if (replay && replay.acceptance !== "queued") return;
      // Inside the try, so that a chat without an app is rejected like a failed registration.
      targetAppId = requireChatAppId(chatId);
    } catch (error) {
      send({ type: "ADMISSION_REJECTED", intentId, error: errorMessage(error) });
      return;
    }

    // Goes into each event of this turn, so that the machine can tell which run it belongs to.
    const turn = { intentId, invocationRef, targetAppId };
    // The runner hands back a failure as a field of its result, which is split off here from the
    // rest of the response.
    const { error, ...response } = await runTurn(intent, {
      sender: resolveChatUserInputEndpoint(chatId, intent.originWindowSessionId),
      onChunk: turnChunkListeners.get(intentId),
      // Comes while the turn is still running, before either of the two events for its end.
      onAccepted(acceptedMessageId) {
        send({ type: "ADMISSION_ACCEPTED", ...turn, acceptedMessageId });
        reportQueue();
      },
    });
    const { warningMessages, updatedFiles } = response;
    if (error === undefined) send({ type: "STREAM_ENDED", ...turn, response });
    else
      send({
        type: "STREAM_ERRORED",
        ...turn,
        error,
        warningMessages,
        updatedFiles,
      });
  }

  function mutateQueue({ mutation, expectedQueueRevision, mutationId }: CommandOf<"mutate-queue">) {
    try {
      mutateChatQueue(chatId, mutation, expectedQueueRevision);
      reportQueue(mutationId);
    } catch (failure) {
      logger.warn("[chat-stream] Queue mutation failed", failure);
      const error = errorMessage(failure);
      // Sends the queue as it stands, so that the sender of a refused mutation can replace its
      // outdated copy.
      send({ type: "QUEUE_MUTATION_REJECTED", mutationId, error, ...readTurnQueue(chatId) });
    }
  }

  function finalize(command: CommandOf<"finalize">): void {
    // Kept in a variable because the turn is needed again after the settling, also for the report
    // of a failure.
    const { active } = context.getSnapshot();
    // Stands before the try on purpose of order: a mismatch rejects the command and is not
    // reported as a failed lifecycle command.
    if (active?.intent.intentId !== command.intentId)
      throw new Error("Finalization does not match the active chat intent");
    // Without a response the queue is paused as "user" and the turn counts as broken off. With
    // one, the queue is paused only if pausePromptQueue is set, and the turn is broken off only if
    // it was cancelled.
    const response = "response" in command ? command.response : undefined;
    try {
      settleChatTurn(active.intent, {
        // What waits was written for the code that this turn should have made, or has no connection either.
        pause: !response ? "user" : response.pausePromptQueue ? "answer" : undefined,
        hasBrokenOff: !response || response.wasCancelled === true,
      });
      // Must follow the settling, or those who read again would find the records as they were
      // before it.
      publishChatTurnInvalidations(chatId, active.targetAppId);
      reportQueue();
    } catch (error) {
      send({
        type: "LIFECYCLE_COMMAND_FAILED",
        command: "finalize",
        intentId: command.intentId,
        invocationRef: active.invocationRef,
        error: errorMessage(error),
        ...readTurnQueue(chatId),
      });
    }
  }

  async function dispatchNext(): Promise<void> {
    // Also without a hold this lets the actor take the events that it has already received. After
    // that, nothing comes between the check and the submission.
    do await whenChatAvailable(chatId);
    while (!isChatAvailable(chatId));
    // The chat may have become busy during the wait. Then nothing is taken, and the intent stays
    // in the queue.
    const intent = isChatIdle(context.getSnapshot()) ? takeNextQueuedTurn(chatId) : undefined;
    if (!intent) return;
    send({ type: "SUBMIT", intent });
    // Reads the queue after the taking, so the report shows it as it is now.
    reportQueue();
  }

  // The last branch takes every type not named above it, so a new command needs a branch of its
  // own or it would dispatch the queue.
  return async (command) => {
    if (command.type === "persist-queued") persistQueued(command.intent);
    else if (command.type === "admit-and-start") await admitAndStart(command);
    // The turn reports its own end, once its partial answer is stored.
    else if (command.type === "cancel-active") await abortChatStreams(chatId);
    else if (command.type === "mutate-queue") mutateQueue(command);
    else if (command.type === "finalize") finalize(command);
    else await dispatchNext();
  };
}
