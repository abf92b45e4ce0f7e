import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createLogger } from "#host/base/logging.ts";
import { findOpenBlueprint } from "../../app-blueprints.ts";

const log = createLogger("app_blueprint_handlers");

export function registerEditVisual(): void {
  registerContractHandler(appBlueprintContracts.editVisual, (_event, input) => {
    const { chatId, visualId, field, value } = input;
    const blueprint = findOpenBlueprint(chatId, "edit");
    if (!blueprint) return;
    const visual = blueprint.visuals.find(({ id }) => id === visualId);
    if (visual) visual[field] = value;
    else log.warn(`No visual ${visualId} in the app blueprint of chat ${chatId}`);
  });
}
