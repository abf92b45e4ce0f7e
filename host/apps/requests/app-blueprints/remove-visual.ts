/*
 * Removes a visual from a chat's blueprint, by way of changeBlueprint.
 */
import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { changeBlueprint } from "../../app-blueprints.ts";

export function registerRemoveVisual(): void {
  registerContractHandler(
    appBlueprintContracts.removeVisual,
    ({ sender }, { chatId, visualId }) => {
      changeBlueprint({ sender, chatId, operation: "remove visual from" }, (blueprint) => {
        // The list is replaced by one without that id; an unknown id leaves the same visuals and
        // raises no error.
        blueprint.visuals = blueprint.visuals.filter(({ id }) => id !== visualId);
      });
    },
  );
}
