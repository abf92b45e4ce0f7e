/*
 * Answers with the blueprint of a chat while it awaits approval, and with null if there is none or
 * it is approved already.
 */
import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appBlueprintsByChat } from "../../app-blueprints.ts";

export function registerGetOpenBlueprint(): void {
  registerContractHandler(appBlueprintContracts.getOpen, (_event, { chatId }) => {
    const blueprint = appBlueprintsByChat.get(chatId);
    return blueprint && !blueprint.approved ? blueprint : null;
  });
}
