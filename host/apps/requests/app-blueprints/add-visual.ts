/*
 * Adds a visual to the blueprint of a chat and answers with the id made for it. The result of
 * changeBlueprint tells whether there was a blueprint to add it to.
 */
import { randomUUID } from "node:crypto";
import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { changeBlueprint } from "../../app-blueprints.ts";

export function registerAddVisual(): void {
  registerContractHandler(appBlueprintContracts.addVisual, ({ sender }, { chatId, ...visual }) => {
    // Keeps the 8 hex digits before the first hyphen of the UUID, as in visual_3f2a9c1e.
    const visualId = `visual_${randomUUID().slice(0, 8)}`;
    const change = { sender, chatId, operation: "add visual to" };
    const isAdded = changeBlueprint(change, ({ visuals }) => {
      visuals.push({ id: visualId, ...visual });
    });
    // Without this the caller would get the id of a visual that was stored nowhere.
    if (!isAdded) {
      const message = `No app blueprint found for chat ${chatId} when adding visual`;
      throw new VelkrinStudioError(message, ErrorKind.NotFound);
    }
    return { visualId };
  });
}
