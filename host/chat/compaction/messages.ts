import { eq } from "drizzle-orm";
import { decodeXmlText } from "#bridge/shared/escaping.ts";
import { db, messages } from "#host/core/database/index.ts";

interface Candidate {
  id: number;
  role: string;
  isCompactionSummary: boolean | null;
}

/** The newest summary, and every message from the prompt of the turn that made it. */
export function selectMessagesSinceCompaction<M extends Candidate>(all: M[]): M[] {
  const highestId = (matches: (message: M) => unknown) =>
    all.filter(matches).reduce((highest, { id }) => Math.max(highest, id), 0);
  const summaryId = highestId(({ isCompactionSummary }) => isCompactionSummary);
  const firstId = highestId(({ id, role }) => role === "user" && id < summaryId) || summaryId;
  return all.filter(
    ({ id, isCompactionSummary }) => id === summaryId || (id >= firstId && !isCompactionSummary),
  );
}

/** Whether a chat without its last messages has the whole history again that was too long before. */
export function losesSummary(removed: readonly Candidate[]): boolean {
  const summaries = removed.filter(({ isCompactionSummary }) => isCompactionSummary);
  const firstId = Math.min(...summaries.map(({ id }) => id));
  return summaries.length > 0 && countPrompts(removed.filter(({ id }) => id < firstId)) <= 1;
}

export const countPrompts = (all: readonly Candidate[]) =>
  all.filter(({ role }) => role === "user").length;

export function loadMessagesSinceCompaction(chatId: number) {
  const { id, role, content, createdAt, model, requestId, approvalState } = messages;
  const { sourceCommitHash, commitHash, isCompactionSummary, knownFiles } = messages;
  const { userInputRequestId } = messages;
  const state = { approvalState, sourceCommitHash, commitHash, isCompactionSummary, knownFiles };
  return selectMessagesSinceCompaction(
    db
      .select({ id, role, content, createdAt, model, requestId, userInputRequestId, ...state })
      .from(messages)
      .where(eq(messages.chatId, chatId))
      .orderBy(createdAt, id)
      .all(),
  );
}

/** The text of a stored summary, which is an element for the transcript. */
export function readCompactionSummary(content: string): string {
  const body = /<velkrin-studio-compaction[^>]*>(.*?)<\/velkrin-studio-compaction>/s.exec(content);
  return decodeXmlText(body?.[1] ?? content).trim();
}
