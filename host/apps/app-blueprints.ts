import type { AppBlueprint } from "#bridge/contracts/app-blueprint.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("app_blueprint_handlers");

/** Once approved, a blueprint stays as it is. */
export type ReviewedBlueprint = AppBlueprint & { approved: boolean };

/** What the model wants to build in each chat; whoever writes a blueprint puts it here. */
export const appBlueprintsByChat = new Map<number, ReviewedBlueprint>();

/** The blueprint of a chat, if there is one; refuses `change`, such as "edit", once it is approved. */
export function findOpenBlueprint(chatId: number, change: string): ReviewedBlueprint | undefined {
  const blueprint = appBlueprintsByChat.get(chatId);
  if (blueprint?.approved) {
    const message = `Cannot ${change} approved app blueprint for chat ${chatId}`;
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
  if (!blueprint) log.warn(`No app blueprint found for chat ${chatId}`);
  return blueprint;
}
