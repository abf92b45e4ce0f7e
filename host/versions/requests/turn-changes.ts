import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findLaterChanges } from "../operations/undo-turn.ts";
import { findUndoneTurn } from "../operations/undone-turns.ts";

export function registerTurnChanges(): void {
  registerContractHandler(versionContracts.getUndoneTurn, (_event, { chatId }) => {
    const undone = findUndoneTurn(chatId);
    if (!undone) return null;
    const { firstMessageId, messages } = undone;
    // The undo forgets the statements once it has taken them back.
    const isDatabaseBehind = messages.some((one) => one.databaseTime && one.executedSql?.length);
    return { firstMessageId, isDatabaseBehind };
  });
  registerContractHandler(versionContracts.findLaterChanges, (_event, turn) =>
    findLaterChanges(turn),
  );
}
