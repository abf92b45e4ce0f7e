import { errorMessage } from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, messages } from "#host/core/database/index.ts";
import { resolveSelectedModel } from "#host/models/catalog/selection.ts";
import { redactApiKeys } from "#host/models/clients/common-options.ts";
import { fieldOf, httpStatusOf } from "#host/models/clients/error-fields.ts";
import { getModelClient } from "#host/models/clients/model-client.ts";
import { buildProviderOptions } from "#host/models/clients/provider-options.ts";
import { INTERNAL_REQUEST_ID_HEADER } from "#host/models/gateway/access.ts";
import { getModelContextWindow, getModelTemperature } from "#host/models/limits.ts";
import {
  cancelOrphanedStreamBranch,
  describeEarlyEnd,
  lengthOnlyTextOutput,
} from "#host/models/text-stream.ts";
import { readAnswerSteps } from "../history/answer-steps.ts";
import { mayHaveChanged } from "../history/earlier-answer.ts";
import { formatTranscript } from "../history/transcript.ts";
import { compactionSummaryPrompt } from "../prompts/index.ts";
import { loadChat, updateChatRow } from "../records/load-chat.ts";
import { estimateHistoryTokens } from "../stream/messages.ts";
import type { Turn } from "../stream/turn.ts";
import { loadMessagesSinceCompaction } from "./messages.ts";
import { compactionThresholdOf, overfullChats } from "./threshold.ts";
import { storeCompactionBackup } from "./transcript.ts";

const logger = createLogger("compaction_handler");

/** In place of the gateway's others. What the user lets only another provider or his own machine read stays there. */
const defaultCompactionModel = { provider: "openai", name: "gpt-5.6-luna" };

/** Work that is merely continued keeps its whole context. */
const continuePrompt = /^(?:continue|proceed|go on$|keep going$)/i;

/** A refusal has none, and must not take the place of the history. Small models translate them. */
const summaryHeadings =
  /^[#* ]*(?:Key Decisions|Code Changes|Current Task|Active Plan|Important Context|Standing)|^## [^]*^## /m;

/** A history that takes less of the threshold is not what fills the requests. */
const minHistoryShare = 0.1;
/** A history of fewer tokens never fills a request, even if the window is smaller than we know. */
const minFullHistory = 2000;
const maxFailures = 2;
/** Small, since the window may be smaller than we know. */
const excerptShare = 1 / 8;

const chatsBeingCompacted = new Set<number>();
/** By chat id; another model may succeed. */
const failures = new Map<number, { model: string; count: number }>();

/**
 * A failure leaves the chat due and its history whole, and the turn goes on. Where the model cannot hold that history,
 * an excerpt takes its place: otherwise no turn of the chat would succeed any more.
 */
export async function compactChatIfDue(turn: Turn, usesGateway: boolean): Promise<void> {
  const { chatId, request, settings } = turn;
  const isDue =
    settings.enableContextCompaction !== false &&
    (overfullChats.has(chatId) || !continuePrompt.test(request.prompt.trim())) &&
    loadChat(chatId).pendingCompaction;
  const model = turn.model.name;
  const failed = failures.get(chatId)?.model === model ? failures.get(chatId)!.count : 0;
  const isGivenUp = failed >= maxFailures && !overfullChats.has(chatId);
  if (!isDue || isGivenUp || chatsBeingCompacted.has(chatId)) return;
  chatsBeingCompacted.add(chatId);
  try {
    await compactChat(turn, usesGateway);
    overfullChats.delete(chatId);
    failures.delete(chatId);
  } catch (error) {
    const reason = redactApiKeys(errorMessage(error));
    logger.error(`Compaction failed for chat ${chatId}:`, reason);
    if (turn.signal.aborted || isOutage(error)) return;
    failures.set(chatId, { model, count: failed + 1 });
    if (failed + 1 === maxFailures) turn.answer.append(pausedNotice(reason));
  } finally {
    chatsBeingCompacted.delete(chatId);
  }
}

/** The login, the account and its limits, for which the turns themselves fail, too. */
const accountStatuses = new Set([401, 402, 403, 429]);

/** Whether no model has read the request. That costs nothing, and the next one may succeed. */
function isOutage(thrown: unknown): boolean {
  // After several attempts the library only counts them.
  const error = fieldOf(thrown, "lastError") ?? thrown;
  return fieldOf(error, "isRetryable") === true || accountStatuses.has(httpStatusOf(error) ?? 0);
}

const pausedNotice = (reason: string) =>
  formatResponseTag(
    "output",
    { type: "warning", message: "The earlier conversation could not be summarized" },
    `${reason}\nIt is not tried again with this model. Switch to another one, or go on in a new chat.`,
  );

async function compactChat(turn: Turn, usesGateway: boolean): Promise<void> {
  const { chatId, app, model } = turn;
  const history = loadMessagesSinceCompaction(chatId);
  const contextWindow = await getModelContextWindow(model);
  const transcript = formatTranscript(history, contextWindow / 2);
  // The transcript lacks the files that an agent has read, which may be most of it.
  const sentTokens = await estimateHistoryTokens(chatId, turn.mode, turn);
  const share = minHistoryShare * (await compactionThresholdOf(model));
  const isOverfull = overfullChats.has(chatId);
  if (sentTokens < (isOverfull ? Math.min(share, minFullHistory) : share)) return;

  logger.info(`Starting compaction for chat ${chatId}`);
  const promptAt = history.findLastIndex(({ role }) => role === "user");
  const summary = await summarize(turn, transcript, usesGateway).catch((error: unknown) => {
    if (!isOverfull || turn.signal.aborted || isOutage(error)) throw error;
    logger.warn(`No summary for chat ${chatId}:`, redactApiKeys(errorMessage(error)));
    const excerpt = formatTranscript(history.slice(0, promptAt), contextWindow * excerptShare);
    // The user reads it, too, and the next excerpt has it in a message of its own.
    return excerpt
      .replaceAll(/<message role="(\w+)">/g, "\n**$1:** ")
      .replaceAll("</message>", "")
      .trim();
  });
  const backupPath = await writeInFolder(app.id, "compact-chat", (folder) =>
    storeCompactionBackup(folder, chatId, history),
  );

  const title = "Conversation compacted";
  const content = formatResponseTag("compaction", { title, state: "finished" }, `\n${summary}\n`);
  // The summary sorts right before the prompt of this turn.
  const promptTime = history[promptAt]?.createdAt;
  const createdAt = promptTime ? new Date(promptTime.getTime() - 1000) : new Date();
  // By this the next prompts name the files as they were before the last answer.
  const last = history[promptAt - 1];
  const isChange = last?.role === "assistant" && mayHaveChanged(readAnswerSteps(last.content));
  const requestId = isChange ? last.requestId : null;
  db.transaction(() => {
    db.insert(messages)
      .values({
        chatId,
        role: "assistant",
        content,
        isCompactionSummary: true,
        createdAt,
        requestId,
      })
      .run();
    updateChatRow(chatId, {
      compactedAt: new Date(),
      compactionBackupPath: backupPath,
      pendingCompaction: false,
    });
  });
  turn.events.sendCompactionComplete(backupPath);
  logger.info(
    `Compaction completed for chat ${chatId}: ${history.length} messages -> 1 summary (originals preserved)`,
  );
}

/** Throws for a summary that is cut off or empty: it would replace the history. */
async function summarize(turn: Turn, transcript: string, usesGateway: boolean): Promise<string> {
  const { requestId, settings, signal } = turn;
  const model = usesGateway
    ? await resolveSelectedModel({ ...settings, selectedModel: defaultCompactionModel })
    : turn.model;
  const { modelClient } = await getModelClient(model, { ...settings, selectedModel: model }, model);
  const { streamText } = await import("ai");
  const result = streamText({
    model: modelClient.model,
    instructions: compactionSummaryPrompt(),
    prompt: `Please summarize the following conversation:\n\n${transcript}`,
    // Some models refuse any other.
    temperature: await getModelTemperature(model),
    maxRetries: 2,
    output: lengthOnlyTextOutput(),
    headers: { [INTERNAL_REQUEST_ID_HEADER]: requestId },
    providerOptions: buildProviderOptions({
      ...modelClient,
      velkrinStudioAppId: 0,
      velkrinStudioRequestId: requestId,
      velkrinStudioDisableFiles: true,
    }),
    abortSignal: signal,
    onError: () => {},
  });
  const { stream } = result;
  cancelOrphanedStreamBranch(result);

  let summary = "";
  for await (const part of stream) {
    if (part.type === "error") throw part.error;
    if (part.type === "text-delta") summary += part.text;
    const earlyEnd = part.type === "finish" && describeEarlyEnd(part);
    if (earlyEnd) throw new Error(earlyEnd);
  }
  signal.throwIfAborted();
  if (!summaryHeadings.test(summary)) throw new Error("The model returned no summary");
  return summary;
}
