import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findLaterChanges } from "../operations/undo-turn.ts";
import { findUndoneTurn } from "../operations/undone-turns.ts";

export function registerTurnChanges(): void {
  registerContractHandler(versionContracts.getUndoneTurn, (_event, { chatId }) => {
    const undone = findUndoneTurn(chatId);
    return undone ? { firstMessageId: undone.firstMessageId } : null;
  });
  registerContractHandler(versionContracts.findLaterChanges, (_event, turn) =>
    findLaterChanges(turn),
  );
}
