import { sqlDeletesData } from "#bridge/shared/sql/data-deletion.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { processFullResponseActions } from "../applier/apply-response.ts";
import { titleFromPrompt } from "../history/text.ts";
import { loadChatWithApp, updateChatRow } from "../records/load-chat.ts";
import { messagesOf } from "../records/load-messages.ts";
import { parseChatSummary, parseExecuteSqlTags } from "../response-tags/parsers.ts";
import { requestIntegrationIfAsked } from "../user-input/integration.ts";
import type { AnswerEnd } from "./repairs.ts";
import type { TurnResult } from "./turn-events.ts";
import { type Turn, updateMessage } from "./turn.ts";

/** Stores the answer, names the chat, and applies the answer or leaves it as a proposal. */
export async function finishTurn(turn: Turn, text: string, end: AnswerEnd): Promise<TurnResult> {
  const { chatId, assistantMessageId: messageId } = turn;
  const result: TurnResult = { ...end, updatedFiles: turn.toolReports.changedFiles };
  updateMessage(messageId, { content: text });
  if (text === "") return result;

  const summary = parseChatSummary(text);
  const chatSummary = summary?.includes("\n") ? undefined : summary;
  const chat = loadChatWithApp(chatId);
  const title = chatSummary ?? titleFromPrompt(turn.request.prompt);
  if (!chat.title && title) updateChatRow(chatId, { title });
  requestIntegrationIfAsked(chatId, chat.app, text);
  if (!isAppliedAutomatically(turn, text)) return { ...result, chatSummary };

  const applied = await processFullResponseActions(text, chatId, { chatSummary, messageId });
  turn.events.sendChunk({ messages: messagesOf(chatId) });
  const warningMessages = [...(end.warningMessages ?? []), ...(applied.warningMessages ?? [])];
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

function isAppliedAutomatically({ mode }: Turn, text: string): boolean {
  return (
    // Read again: the user may have switched it while the answer streamed.
    readSettings().autoApproveChanges === true &&
    mode !== "ask" &&
    !parseExecuteSqlTags(text).some(({ content }) => sqlDeletesData(content))
  );
}
