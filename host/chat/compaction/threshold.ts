import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { compactionThreshold, getModelContextWindow } from "#host/models/limits.ts";
import { updateChatRow } from "../records/load-chat.ts";
import type { Turn } from "../stream/turn.ts";

const logger = createLogger("compaction_handler");

/** Marks a chat whose requests have grown too large; its next turn compacts it. Never throws. */
export async function checkCompactionThreshold(
  { chatId, model }: Pick<Turn, "chatId" | "model">,
  totalTokens: number | undefined,
): Promise<void> {
  try {
    const { enableContextCompaction, compactionConfig } = readSettings();
    if (totalTokens === undefined || enableContextCompaction === false) return;
    const threshold =
      compactionConfig?.tokenThreshold ??
      compactionThreshold(await getModelContextWindow(model), model.provider);
    if (totalTokens < threshold) return;
    updateChatRow(chatId, { pendingCompaction: true });
    logger.info(
      `Compaction triggered for chat ${chatId}: ${totalTokens} tokens (threshold: ${threshold})`,
    );
  } catch (error) {
    logger.error(`Failed to check compaction status for chat ${chatId}`, error);
  }
}
