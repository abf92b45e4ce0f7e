import { readSettings } from "#host/core/settings/index.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";
import { appendToMessage, processFullResponseActions } from "../applier/apply-response.ts";
import { deployChangedFunctions } from "../applier/turn-functions.ts";
import { titleFromPrompt } from "../history/text.ts";
import { codeProposalOf } from "../proposals/describe-answer.ts";
import { loadChatWithApp, updateChatRow } from "../records/load-chat.ts";
import { messagesOf } from "../records/load-messages.ts";
import { asksOnlyForSql, parseChatSummary, parseExecuteSqlTags } from "../response-tags/parsers.ts";
import { requestIntegrationIfAsked } from "../user-input/integration.ts";
import { readTurnQueue } from "../turns/turn-records.ts";
import type { AnswerEnd } from "./model-answer.ts";
import type { TurnResult } from "./turn-events.ts";
import type { Turn } from "./turn.ts";

/** Names the chat, and applies the stored answer or leaves it as a proposal. */
export async function finishTurn(turn: Turn, text: string, end: AnswerEnd): Promise<TurnResult> {
  const { chatId, assistantMessageId: messageId } = turn;
  const result: TurnResult = { ...end, updatedFiles: turn.toolReports.changedFiles };
  if (text === "") return result;

  const summary = parseChatSummary(text);
  const chatSummary = summary?.includes("\n") ? undefined : summary;
  const chat = loadChatWithApp(chatId);
  const title = chatSummary ?? titleFromPrompt(turn.request.prompt);
  if (!chat.title && title) updateChatRow(chatId, { title });
  requestIntegrationIfAsked(chatId, chat.app, text);
  if (turn.mode === "local-agent") {
    const failures = await deployChangedFunctions(chat.app);
    appendToMessage(messageId, failures);
    if (failures) turn.events.sendChunk({ messages: messagesOf(chatId) });
  }
  if (!(await isAppliedAutomatically(turn, text))) {
    const pausePromptQueue = result.pausePromptQueue || isLostToQueue(turn, text);
    return { ...result, chatSummary, pausePromptQueue };
  }

  const applied = await processFullResponseActions(text, chatId, { chatSummary, messageId });
  turn.events.sendChunk({ messages: messagesOf(chatId) });
  const warningMessages = [...(end.warningMessages ?? []), ...(applied.warningMessages ?? [])];
  // To stop in between would leave half of them.
  if (turn.signal.aborted && applied.updatedFiles)
    warningMessages.push(
      "The answer was already whole when it was stopped, so its changes were made. Undo takes them back.",
    );
  const applyError =
    applied.error && `Sorry, there was an error applying the AI's changes: ${applied.error}`;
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
function isLostToQueue({ mode, chatId }: Turn, text: string): true | undefined {
  const { paused, entries } = readTurnQueue(chatId);
  if (paused || entries.length === 0 || mode === "ask" || asksOnlyForSql(text)) return undefined;
  return codeProposalOf(text) && true;
}

async function isAppliedAutomatically({ mode, readTexts }: Turn, text: string): Promise<boolean> {
  const queries = await Promise.all(
    parseExecuteSqlTags(text).map(({ content }) => judgeSql(content)),
  );
  // Read again: the user may have switched them while the answer streamed.
  const { autoApproveChanges, autoApproveNonSchemaSql } = readSettings();
  if (mode === "ask" || queries.some(({ effect }) => effect === "unknown")) return false;
  if (readTexts.suggest(text, queries)) return false;
  if (autoApproveChanges) return true;
  return (
    mode === "local-agent" &&
    autoApproveNonSchemaSql === true &&
    asksOnlyForSql(text) &&
    !queries.some(({ changesSchema }) => changesSchema) &&
    !(readTexts.hasOutsideText && queries.some(({ effect }) => effect !== "reads"))
  );
}
