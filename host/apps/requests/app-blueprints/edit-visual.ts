/*
 * Changes one field of one visual in a chat's blueprint, inside the callback of changeBlueprint.
 */
import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createLogger } from "#host/base/logging.ts";
import { changeBlueprint } from "../../app-blueprints.ts";

const log = createLogger("app_blueprint_handlers");

export function registerEditVisual(): void {
  registerContractHandler(appBlueprintContracts.editVisual, ({ sender }, input) => {
    const { chatId, visualId, field, value } = input;
    changeBlueprint({ sender, chatId, operation: "edit" }, ({ visuals }) => {
      const visual = visuals.find(({ id }) => id === visualId);
      // Changes the visual within the blueprint's own list, so nothing has to be put back. An
      // unknown id is only logged, and the request still succeeds.
      if (visual) visual[field] = value;
      else log.warn(`No visual ${visualId} in the app blueprint of chat ${chatId}`);
    });
  });
}
