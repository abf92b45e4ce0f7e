import { type AppBlueprint, appBlueprintEvents } from "#bridge/contracts/app-blueprint.ts";
import { type EventTarget, safeSend } from "#bridge/host/broadcast.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("app_blueprint_handlers");

/** Once approved, a blueprint stays as it is. */
export type ReviewedBlueprint = AppBlueprint & { approved: boolean };

/** What the model wants to build in each chat; whoever writes a blueprint puts it here. */
export const appBlueprintsByChat = new Map<number, ReviewedBlueprint>();

interface Change {
  /** The window that asks for the change, and shows it already. */
  sender: EventTarget;
  chatId: number;
  /** Such as "edit". */
  operation: string;
}

/**
 * Changes the blueprint of a chat, if there is one, and shows it in the other windows. Refuses once
 * it is approved. Returns whether there is one.
 */
export function changeBlueprint(
  { sender, chatId, operation }: Change,
  change: (blueprint: ReviewedBlueprint) => void,
): boolean {
  const blueprint = appBlueprintsByChat.get(chatId);
  if (blueprint?.approved)
    throw preconditionError(`Cannot ${operation} approved app blueprint for chat ${chatId}`);
  if (!blueprint) {
    log.warn(`No app blueprint found for chat ${chatId}`);
    return false;
  }
  change(blueprint);
  const { approved: _, ...data } = blueprint;
  for (const endpoint of windowRegistry.liveEndpoints())
    if (endpoint !== sender)
      safeSend(endpoint, appBlueprintEvents.update.channel, { chatId, data });
  return true;
}
