import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findOpenBlueprint } from "../../app-blueprints.ts";

export function registerRemoveVisual(): void {
  registerContractHandler(appBlueprintContracts.removeVisual, (_event, { chatId, visualId }) => {
    const blueprint = findOpenBlueprint(chatId, "remove visual from");
    if (blueprint) blueprint.visuals = blueprint.visuals.filter(({ id }) => id !== visualId);
  });
}
