import { errorMessage } from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, messages } from "#host/core/database/index.ts";
import { resolveSelectedModel } from "#host/models/catalog/selection.ts";
import { redactApiKeys } from "#host/models/clients/common-options.ts";
import { getModelClient } from "#host/models/clients/model-client.ts";
import { buildProviderOptions } from "#host/models/clients/provider-options.ts";
import { INTERNAL_REQUEST_ID_HEADER, isGatewayInUse } from "#host/models/gateway/access.ts";
import {
  cancelOrphanedStreamBranch,
  describeEarlyEnd,
  lengthOnlyTextOutput,
} from "#host/models/text-stream.ts";
import { compactionSummaryPrompt } from "../prompts/index.ts";
import { loadChat, updateChatRow } from "../records/load-chat.ts";
import type { Turn } from "../stream/turn.ts";
import { loadMessagesSinceCompaction } from "./messages.ts";
import { formatCompactionTranscript, storeCompactionBackup } from "./transcript.ts";

const logger = createLogger("compaction_handler");

/** Used in place of the chat's model when the gateway is. */
const defaultCompactionModel = { provider: "openai", name: "gpt-5.6-luna" };

/** Work that is merely continued keeps its whole context. */
const continuePrompt = /^(?:continue|proceed|go on$|keep going$)/i;

const chatsBeingCompacted = new Set<number>();

/** A failure leaves the chat due and its history whole, and the turn goes on. */
export async function compactChatIfDue(turn: Turn): Promise<void> {
  const { chatId, request, settings } = turn;
  const isDue =
    settings.enableContextCompaction !== false &&
    !continuePrompt.test(request.prompt.trim()) &&
    loadChat(chatId).pendingCompaction;
  if (!isDue || chatsBeingCompacted.has(chatId)) return;
  chatsBeingCompacted.add(chatId);
  try {
    await compactChat(turn);
  } catch (error) {
    logger.error(`Compaction failed for chat ${chatId}:`, redactApiKeys(errorMessage(error)));
  } finally {
    chatsBeingCompacted.delete(chatId);
  }
}

async function compactChat(turn: Turn): Promise<void> {
  const { chatId } = turn;
  logger.info(`Starting compaction for chat ${chatId}`);
  const history = loadMessagesSinceCompaction(chatId);
  const transcript = formatCompactionTranscript(history, chatId);
  const summary = await summarize(turn, transcript);
  const backupPath = await writeInFolder(turn.app.id, "compact-chat", (folder) =>
    storeCompactionBackup(folder, chatId, transcript),
  );

  const content = [
    formatResponseTag(
      "compaction",
      { title: "Conversation compacted", state: "finished" },
      `\n${summary}\n`,
    ),
    `If you need earlier parts of this conversation, read the backup file at ${backupPath}. ` +
      "It may be large: read only the sections that you need, or search it with grep.",
  ].join("\n\n");
  // The summary sorts right before the prompt of this turn.
  const promptTime = history.findLast(({ role }) => role === "user")?.createdAt;
  const createdAt = promptTime ? new Date(promptTime.getTime() - 1000) : new Date();
  db.transaction(() => {
    db.insert(messages)
      .values({ chatId, role: "assistant", content, isCompactionSummary: true, createdAt })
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
async function summarize(turn: Turn, transcript: string): Promise<string> {
  const { requestId, settings, signal } = turn;
  const model = isGatewayInUse(settings)
    ? await resolveSelectedModel({ ...settings, selectedModel: defaultCompactionModel })
    : turn.model;
  const { modelClient } = await getModelClient(model, { ...settings, selectedModel: model }, model);
  const { streamText } = await import("ai");
  const result = streamText({
    model: modelClient.model,
    instructions: compactionSummaryPrompt(),
    prompt: `Please summarize the following conversation:\n\n${transcript}`,
    temperature: 0,
    maxRetries: 2,
    output: lengthOnlyTextOutput(),
    headers: { [INTERNAL_REQUEST_ID_HEADER]: requestId },
    providerOptions: buildProviderOptions({
      ...modelClient,
      velkrinStudioAppId: 0,
      velkrinStudioRequestId: requestId,
      velkrinStudioDisableFiles: true,
      modelSelection: model,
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
  if (summary.trim() === "") throw new Error("The model returned no summary");
  return summary;
}
