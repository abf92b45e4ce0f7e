import { randomUUID } from "node:crypto";
import { appBlueprintContracts } from "#bridge/contracts/app-blueprint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findOpenBlueprint } from "../../app-blueprints.ts";

export function registerAddVisual(): void {
  registerContractHandler(appBlueprintContracts.addVisual, (_event, { chatId, ...visual }) => {
    const blueprint = findOpenBlueprint(chatId, "add visual to");
    if (!blueprint) {
      const message = `No app blueprint found for chat ${chatId} when adding visual`;
      throw new VelkrinStudioError(message, ErrorKind.NotFound);
    }
    const visualId = `visual_${randomUUID().slice(0, 8)}`;
    blueprint.visuals.push({ id: visualId, ...visual });
    return { visualId };
  });
}
