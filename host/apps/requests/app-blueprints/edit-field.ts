import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findOpenBlueprint } from "../../app-blueprints.ts";

export function registerEditField(): void {
  registerContractHandler(appBlueprintContracts.editField, (_event, { chatId, field, value }) => {
    const blueprint = findOpenBlueprint(chatId, "edit");
    if (blueprint) blueprint[field] = value;
  });
}
