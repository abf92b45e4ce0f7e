/*
 * Sets one field of a chat's blueprint to the value a window sends, by way of changeBlueprint,
 * which is also told who sent it.
 */
import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { changeBlueprint } from "../../app-blueprints.ts";

export function registerEditField(): void {
  registerContractHandler(
    appBlueprintContracts.editField,
    ({ sender }, { chatId, field, value }) => {
      changeBlueprint({ sender, chatId, operation: "edit" }, (blueprint) => {
        blueprint[field] = value;
      });
    },
  );
}
