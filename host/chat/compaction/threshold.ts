import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { compactionThreshold, getModelContextWindow } from "#host/models/limits.ts";
import { updateChatRow } from "../records/load-chat.ts";
import type { Turn } from "../stream/turn.ts";

const logger = createLogger("compaction_handler");

/** The model could hold no more than their last request, so it will not hold one that continues it. */
export const overfullChats = new Set<number>();

/** Some servers refuse no request, and end the answer when the window is full. */
const fullShare = 0.99;

/** Marks a chat whose requests have grown too large; its next turn compacts it. Never throws. */
export async function checkCompactionThreshold(
  { chatId, model }: Pick<Turn, "chatId" | "model">,
  totalTokens: number | undefined,
): Promise<void> {
  try {
    if (totalTokens === undefined || readSettings().enableContextCompaction === false) return;
    const isFull = totalTokens >= fullShare * (await getModelContextWindow(model));
    // A chat that could not be summarized may fit again, as after an undo.
    if (!isFull) overfullChats.delete(chatId);
    const threshold = await compactionThresholdOf(model);
    if (totalTokens < threshold) return;
    if (isFull) overfullChats.add(chatId);
    updateChatRow(chatId, { pendingCompaction: true });
    logger.info(
      `Compaction triggered for chat ${chatId}: ${totalTokens} tokens (threshold: ${threshold})`,
    );
  } catch (error) {
    logger.error(`Failed to check compaction status for chat ${chatId}`, error);
  }
}

export async function compactionThresholdOf(model: Turn["model"]): Promise<number> {
  return (
    readSettings().compactionConfig?.tokenThreshold ??
    compactionThreshold(await getModelContextWindow(model), model.provider)
  );
}
