import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { type MessageRow, messages } from "#host/core/database/index.ts";

/** The columns that windows see; the model's own form of a turn is large and stays here. */
export const messageRecordColumns = {
  id: messages.id,
  role: messages.role,
  content: messages.content,
  approvalState: messages.approvalState,
  sourceCommitHash: messages.sourceCommitHash,
  commitHash: messages.commitHash,
  requestId: messages.requestId,
  maxTokensUsed: messages.maxTokensUsed,
  inputTokensUsed: messages.inputTokensUsed,
  outputTokensUsed: messages.outputTokensUsed,
  model: messages.model,
  createdAt: messages.createdAt,
};

/** One message as windows see it. */
export function toChatMessageRecord(
  row: Pick<MessageRow, keyof typeof messageRecordColumns>,
): ChatMessage {
  const { maxTokensUsed, inputTokensUsed, outputTokensUsed, ...message } = row;
  return {
    ...message,
    totalTokens: maxTokensUsed,
    inputTokens: inputTokensUsed,
    outputTokens: outputTokensUsed,
  };
}
