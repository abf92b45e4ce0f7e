import { and, eq, isNull, or } from "drizzle-orm";
import { type AppRecord, chats, db } from "#host/core/database/index.ts";
import { appendCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { appendInterruptionMarker } from "#bridge/shared/chat-turns/interruption.ts";
import { answerNotApplied } from "#bridge/shared/models/turn-errors.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";
import { hasCustomersRows, isAwayFromDevelopment } from "#host/cloud/sql-place.ts";
import { appendToMessage, processFullResponseActions } from "../applier/apply-response.ts";
import { deployChangedFunctions } from "../applier/turn-functions.ts";
import { fitTitle, titleFromPrompt } from "../history/text.ts";
import { codeProposalOf } from "../proposals/describe-answer.ts";
import { hasAttachedText } from "../records/attached-text.ts";
import { loadChatWithApp } from "../records/load-chat.ts";
import { messagesOf } from "../records/load-messages.ts";
import { asksOnlyForSql, parseChatSummary, parseExecuteSqlTags } from "../response-tags/parsers.ts";
import { requestIntegrationIfAsked } from "../user-input/integration.ts";
import { isInterrupted } from "../turns/running-streams.ts";
import { CHAT_SUMMARY_COMMAND } from "./messages.ts";
import type { AnswerEnd } from "./model-answer.ts";
import type { TurnResult } from "./turn-events.ts";
import type { Turn } from "./turn.ts";

/**
 * By the turn's own prompt, unless the model has found a name. A chat that has one keeps it. That of a
 * summary comes with it: when it fails, with the next try.
 */
export function nameChat({ chatId, request: { prompt } }: Turn, found?: string): void {
  const name = found ?? (prompt.startsWith(CHAT_SUMMARY_COMMAND) ? "" : titleFromPrompt(prompt));
  const isUnnamed = and(eq(chats.id, chatId), or(isNull(chats.title), eq(chats.title, "")));
  if (name)
    db.update(chats)
      .set({ title: fitTitle(name) })
      .where(isUnnamed)
      .run();
}

/** Stores what there is of an answer whose turn was stopped, or ends with the host. */
export function storeCancelled(turn: Turn, text: string): TurnResult {
  const mark = isInterrupted(turn.signal) ? appendInterruptionMarker : appendCancellationMarker;
  turn.storeAnswer(mark(text));
  return { updatedFiles: turn.toolReports.changedFiles, wasCancelled: true };
}

/** Names the chat, and applies the stored answer or leaves it as a proposal. */
export async function finishTurn(turn: Turn, text: string, end: AnswerEnd): Promise<TurnResult> {
  const { chatId, assistantMessageId: messageId } = turn;
  const result: TurnResult = { ...end, updatedFiles: turn.toolReports.changedFiles };
  if (text === "") return result;

  const summary = parseChatSummary(text);
  const chatSummary = summary?.includes("\n") ? undefined : summary;
  nameChat(turn, chatSummary);
  const { app } = loadChatWithApp(chatId);
  requestIntegrationIfAsked(chatId, app, text);
  if (turn.mode === "local-agent") {
    const failures = await deployChangedFunctions(app);
    appendToMessage(messageId, failures);
    if (failures) turn.events.sendChunk({ messages: messagesOf(chatId) });
  }
  if (!(await isAppliedAutomatically(turn, app, text))) {
    const pausePromptQueue = result.pausePromptQueue || isLostToNextTurn(turn, text);
    return { ...result, chatSummary, pausePromptQueue };
  }

  const { signal } = turn;
  const applied = await processFullResponseActions(text, chatId, {
    chatSummary,
    messageId,
    signal,
  });
  if (applied.wasCancelled) return storeCancelled(turn, text);
  turn.events.sendChunk({ messages: messagesOf(chatId) });
  const warningMessages = [...(end.warningMessages ?? []), ...(applied.warningMessages ?? [])];
  if (signal.aborted && applied.updatedFiles)
    warningMessages.push(
      "The changes of the answer had already begun when it was stopped, so they were made. Undo takes them back.",
    );
  const applyError = applied.error && answerNotApplied(applied.error);
  return {
    ...result,
    chatSummary,
    updatedFiles: result.updatedFiles || applied.updatedFiles === true,
    extraFiles: applied.extraFiles,
    extraFilesError: applied.extraFilesError,
    warningMessages: warningMessages.length > 0 ? warningMessages : undefined,
    error: end.error ?? (applyError || undefined),
  };
}

/** The next prompt would take from the user the chance to approve these changes. SQL waits by itself. */
const isLostToNextTurn = ({ mode }: Turn, text: string) =>
  (mode !== "ask" && !asksOnlyForSql(text) && codeProposalOf(text) !== undefined) || undefined;

async function isAppliedAutomatically(
  { chatId, mode, readTexts }: Turn,
  app: AppRecord,
  text: string,
): Promise<boolean> {
  const queries = await Promise.all(
    parseExecuteSqlTags(text).map(({ content }) => judgeSql(content)),
  );
  // Read again: the user may have switched them while the answer streamed.
  const { autoApproveChanges, autoApproveNonSchemaSql } = readSettings();
  if (mode === "ask" || queries.some(({ effect }) => effect === "unknown")) return false;
  if (readTexts.suggest(text, queries)) return false;
  const onlyReads = queries.every(({ effect }) => effect === "reads");
  // Whoever has left development may have forgotten it, and nothing takes back what is added there.
  if (!onlyReads && isAwayFromDevelopment(app)) return false;
  if (autoApproveChanges) return true;
  return (
    mode === "local-agent" &&
    autoApproveNonSchemaSql === true &&
    asksOnlyForSql(text) &&
    !queries.some(({ changesSchema }) => changesSchema) &&
    (onlyReads ||
      !(hasCustomersRows(app) || readTexts.hasOutsideText || hasAttachedText(messagesOf(chatId))))
  );
}
