import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import {
  appendInterruptionMarker,
  describeMissingAnswer,
} from "#bridge/shared/chat-turns/interruption.ts";
import { chatStreamRequestSchema } from "#bridge/shared/chat-turns/request.ts";
import { errorMessage, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { followApproval } from "#host/apps/app-blueprints.ts";
import { assertFolderExists, markAsBuilt } from "#host/apps/app-records.ts";
import { beginRecord, continueRecord, noteFoundFiles } from "#host/apps/changes/record.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { type InFolder, workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { setCrashSentinelActiveChat } from "#host/core/crash/session-files.ts";
import { db, messages } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { showChangesOfTurn } from "#host/runner/servers/tell-running-app.ts";
import { chooseAutoCandidate } from "#host/models/auto-candidates.ts";
import { noteChangesOfTurn } from "../applier/turn-functions.ts";
import { followPlans } from "../plan-handoff/follow-plans.ts";
import { loadChat, loadChatWithApp } from "../records/load-chat.ts";
import { messagesOf } from "../records/load-messages.ts";
import { nextMessageTime } from "../records/next-message-time.ts";
import type { ChatServices } from "../records/services.ts";
import { updateMessage } from "../records/update-message.ts";
import { waitForStreamStartHolds } from "../turns/holds.ts";
import { beginStream, type RunningStream, streamsOfChat } from "../turns/running-streams.ts";
import { userInputService } from "../user-input/index.ts";
import { acceptChatTurn } from "./acceptance.ts";
import { findCannedResponse } from "./canned/responses.ts";
import { streamCannedResponse } from "./canned/paced-stream.ts";
import { finishTurn, nameChat, storeCancelled } from "./finish.ts";
import { prepareTurnInput } from "./input/turn-input.ts";
import { ReadTexts } from "./read-texts.ts";
import { type AnswerEnd, streamModelAnswer } from "./model-answer.ts";
import { storeAtLast } from "./store-at-last.ts";
import { StreamedAnswer } from "./streamed-answer.ts";
import { TokenUsage } from "./token-usage.ts";
import {
  TurnEvents,
  type TurnListeners,
  type TurnOutcome,
  type TurnResult,
} from "./turn-events.ts";
import type { Turn } from "./turn.ts";
import { forgetUnfinishedAnswer, recordUnfinishedAnswer } from "./unfinished-answers.ts";

const logger = createLogger("chat_stream_handlers");

interface ChatTurnCallbacks extends TurnListeners {
  /** The user's message is stored. */
  onAccepted?(userMessageId: number): void;
}

/** Never rejects. Resolves after the turn has written its last word, also when it is cancelled. */
export type RunChatStreamTurn = (
  intent: ChatTurnIntent,
  callbacks: ChatTurnCallbacks,
) => Promise<TurnOutcome>;

export function createChatTurnRunner(services: ChatServices): RunChatStreamTurn {
  return async (intent, callbacks) => {
    const { chatId } = intent;
    const stream = beginStream(chatId);
    const events = new TurnEvents(intent, callbacks);
    try {
      const turn = await admitTurn(services, intent, callbacks, stream, events);
      const result = turn
        ? await answerTurn(services, turn).finally(() => nameChat(turn))
        : { updatedFiles: false, ...(stream.signal.aborted && { wasCancelled: true }) };
      userInputService.streamFinished(chatId);
      return events.finish(result);
    } catch (error) {
      logger.error("Error calling LLM:", error);
      if (streamsOfChat(chatId).length === 1) userInputService.sweepChat(chatId);
      userInputService.streamFinished(chatId);
      return events.finish({ updatedFiles: false, error: describeFailure(error) });
    } finally {
      stream.finish();
    }
  };
}

/** Returns undefined for a turn that was cancelled while it waited, or that has run before. */
async function admitTurn(
  { returnToBranch }: ChatServices,
  intent: ChatTurnIntent,
  { sender, onAccepted }: ChatTurnCallbacks,
  stream: RunningStream,
  events: TurnEvents,
): Promise<Turn | undefined> {
  const { error: invalid } = chatStreamRequestSchema.safeParse(intent);
  if (invalid) {
    const message = invalid.issues[0]?.message ?? "Invalid chat request.";
    throw new VelkrinStudioError(message, ErrorKind.Validation);
  }
  const { chatId, signal } = stream;
  await waitForDatabaseLink(loadChat(chatId).appId, signal);
  await waitForStreamStartHolds({ chatId, appId: loadChat(chatId).appId }, signal);
  if (signal.aborted) return undefined;

  // A retry sends the approval of a blueprint again, which the undo before it has taken back.
  const place = { appId: loadChat(chatId).appId, chatId };
  await followApproval(place, "CARRIED_OUT", [intent.prompt]);
  // Whoever held the turn back may have moved or deleted the app.
  const { app } = loadChatWithApp(chatId);
  const inFolder: InFolder = (work) => workInFolder(app.id, "chat-turn", work);
  const isApp = app.type !== "chat";
  // A model would take the app for an empty one, and its answer could later replace what is there.
  if (isApp) await inFolder(async (path) => assertFolderExists(path));
  // From now on no preview of an earlier version begins.
  stream.startedInAppId = app.id;
  await returnToBranch(app.id);
  events.start();
  setCrashSentinelActiveChat(chatId);

  const requestId = randomUUID();
  const sourceCommit = isApp && inFolder((path) => gitResolveRef({ path })).catch(() => null);
  const warnings: string[] = [];
  const foundFiles =
    isApp &&
    inFolder((path) => noteFoundFiles(requestId, path)).catch((error: unknown) => {
      logger.warn("Failed to note the uncommitted files:", error);
      // Such an error says what keeps git, and with it each answer, from going on.
      if (error instanceof VelkrinStudioError) warnings.push(error.message);
    });
  const input = await prepareTurnInput(intent, app.id);
  const settings = readSettings();
  const accepted = await acceptChatTurn(intent, input.storedText, settings);
  if (accepted) onAccepted?.(accepted.userMessageId);
  if (intent.userInputRequestId !== undefined)
    events.sendChunk({ acceptedUserInputRequestId: intent.userInputRequestId });
  if (!accepted) return undefined;
  await followPlans(app.id, "CARRIED_OUT", [input.storedText]);
  const { mode } = accepted;
  const model = await chooseAutoCandidate(accepted.model, settings);
  events.sendChunk({ effectiveChatMode: mode });

  const placeholder = { chatId, content: "", requestId, model: model.name };
  // What a broken answer has left stays where its prompt is sent again: an undo takes it back, too.
  const former = accepted.replaced?.commitHash ? undefined : accepted.replaced;
  const sourceCommitHash = former?.sourceCommitHash || (await sourceCommit) || null;
  // Before the answer is there: a kill right after that would leave it looking complete, and no undo could
  // tell what it has changed.
  recordUnfinishedAnswer(requestId);
  if (former?.requestId) {
    await foundFiles;
    await continueRecord(former.requestId, requestId);
  }
  await beginRecord(requestId);
  const { id } = db
    .insert(messages)
    .values({
      ...placeholder,
      role: "assistant",
      sourceCommitHash,
      createdAt: nextMessageTime(chatId),
    })
    .returning({ id: messages.id })
    .get();
  events.sendChunk({ messages: messagesOf(chatId) });
  await foundFiles;

  const toolReports: Turn["toolReports"] = {
    todos: [],
    images: [],
    changedFiles: false,
    endedTurn: false,
  };
  // Together: each change of a message writes all of it again.
  const storeAnswer = (content: string) =>
    updateMessage(id, { content, knownFiles: toolReports.knownFiles });
  const answer = new StreamedAnswer({
    send: (streamingPatch) => events.sendChunk({ streamingMessageId: id, streamingPatch }),
    store: storeAnswer,
  });
  stream.saveAnswer = () => answer.save();
  stream.notice = () => events.notice;
  stream.todos = () => toolReports.todos;
  stream.editAnswer = (messageId, edit) => messageId === id && answer.edit(edit);
  return {
    ...accepted,
    model,
    request: intent,
    input,
    chatId,
    app,
    inFolder,
    settings: { ...settings, selectedModel: model, selectedChatMode: mode },
    requestId,
    assistantMessageId: id,
    sender,
    signal,
    events,
    answer,
    storeAnswer: (text) => storeAtLast(chatId, () => storeAnswer(text)),
    usage: new TokenUsage(),
    readTexts: new ReadTexts(),
    warnings,
    toolReports,
  };
}

/** A model would build an app without a database while the user's is being created. */
async function waitForDatabaseLink(appId: number, signal: AbortSignal): Promise<void> {
  if (signal.aborted) return;
  const resources = [readResourceClaim("database-link")];
  const linked = appOperationCoordinator.run(
    { appId, operation: "begin-turn", resources },
    () => {},
  );
  await Promise.race([linked, once(signal, "abort")]);
}

async function answerTurn(services: ChatServices, turn: Turn): Promise<TurnResult> {
  const answer = await writeAnswer(services, turn).finally(() => {
    forgetUnfinishedAnswer(turn.requestId);
    if (turn.toolReports.changedFiles) noteChangesOfTurn(turn.app.id, turn.requestId);
  });
  if (turn.toolReports.changedFiles) markAsBuilt(turn.app.id);
  const result = answer
    ? await finishTurn(turn, answer.text, answer.end)
    : { updatedFiles: turn.toolReports.changedFiles, wasCancelled: true };
  // Nobody waits until all files are in the app's sandbox.
  if (result.updatedFiles) void showChangesOfTurn(turn.app.id, turn.requestId);
  const warnings = [...turn.warnings, ...(result.warningMessages ?? [])];
  return { ...result, warningMessages: warnings.length > 0 ? warnings : undefined };
}

/** Streams the answer and stores its final text. Returns undefined when the turn was cancelled. */
async function writeAnswer(services: ChatServices, turn: Turn) {
  const { answer, signal } = turn;
  let end: AnswerEnd = {};
  let cannedText: string | undefined;
  try {
    const canned = findCannedResponse(turn.request.prompt);
    if (canned === undefined) end = await streamModelAnswer(services, turn);
    else cannedText = await streamCannedResponse(turn, canned);
  } catch (error) {
    if (signal.aborted) logger.info(`Stream for chat ${turn.chatId} was aborted`);
    else {
      endAnswer(turn, answer.close(), describeFailure(error));
      throw error;
    }
  }
  const streamed = answer.close();
  if (signal.aborted) {
    storeCancelled(turn, streamed);
    return undefined;
  }
  const text = cannedText ?? streamed;
  endAnswer(turn, text, end.error);
  return { text, end };
}

/** The error itself is gone with the next prompt, so the answer says why it is not whole. */
function endAnswer({ storeAnswer }: Turn, text: string, error?: string): void {
  const broken = error === undefined ? text : appendInterruptionMarker(text, error);
  const missing = describeMissingAnswer(error ?? "The model sent an empty answer.");
  storeAnswer(text === "" ? missing : broken);
}

function describeFailure(error: unknown): string {
  return `Sorry, there was an error processing your request: ${errorMessage(error)}`;
}
