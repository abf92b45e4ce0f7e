/*
 * Estimates the tokens in the text extracted from an app's codebase, keeping one count per chat in
 * memory. A call first drops aged entries of all chats, then reuses its chat's count if the basis
 * still matches, and otherwise extracts the codebase and overwrites the entry.
 */
import { resolveAppDirectory } from "#host/apps/names.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { estimateTokens } from "#host/models/limits.ts";
import { parseChatContext } from "../codebase/chat-context.ts";
import { extractCodebase } from "../codebase/extract-codebase.ts";

const CODEBASE_TOKEN_CACHE_TTL_MS = 5 * 60_000;

const cache = new Map<number, { basis: string; tokenCount: number; timestamp: number }>();

/** Counts again when the chat has a new answer or the app new globs, and otherwise after a while. */
export async function getCodebaseTokenCount(
  chatId: number,
  answer: { id: number; content: string },
  app: AppRecord,
): Promise<number> {
  const timestamp = Date.now();
  for (const [id, entry] of cache) {
    // A hit does not renew the timestamp, so a count lasts five minutes however often it is read.
    if (timestamp - entry.timestamp >= CODEBASE_TOKEN_CACHE_TTL_MS) cache.delete(id);
  }
  const basis = JSON.stringify([answer.id, answer.content, app.chatContext]);
  const cached = cache.get(chatId);
  if (cached?.basis === basis) return cached.tokenCount;

  const { formattedOutput } = await extractCodebase({
    appPath: resolveAppDirectory(app),
    chatContext: parseChatContext(app.chatContext),
  });
  const tokenCount = estimateTokens(formattedOutput);
  cache.set(chatId, { basis, tokenCount, timestamp });
  return tokenCount;
}
