import { registerAddVisual } from "./add-visual.ts";
import { registerApproveBlueprint } from "./approve-blueprint.ts";
import { registerEditField } from "./edit-field.ts";
import { registerEditVisual } from "./edit-visual.ts";
import { registerGetOpenBlueprint } from "./get-open-blueprint.ts";
import { registerRemoveVisual } from "./remove-visual.ts";

/** Handles the requests by which a user reviews what the model wants to build. */
export function registerAppBlueprintHandlers(): void {
  registerGetOpenBlueprint();
  registerApproveBlueprint();
  registerEditField();
  registerEditVisual();
  registerAddVisual();
  registerRemoveVisual();
}
