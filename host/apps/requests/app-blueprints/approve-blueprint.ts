/*
 * Approves the blueprint of a chat: it clears needsAppBlueprint on the chat's app, marks the
 * blueprint and then broadcasts the approval. If the chat has no blueprint, it logs a warning and
 * leaves the app as it is.
 */
import { eq } from "drizzle-orm";
import { appBlueprintContracts, appBlueprintEvents } from "#bridge/contracts/app-blueprint.ts";
import { broadcastFromSender } from "#bridge/host/broadcast.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { appBlueprintsByChat } from "../../app-blueprints.ts";
import { updateApp } from "../../app-records.ts";

const log = createLogger("app_blueprint_handlers");

/** From now on the model may build the app. */
export function registerApproveBlueprint(): void {
  registerContractHandler(appBlueprintContracts.approve, ({ sender }, { chatId }) => {
    const blueprint = appBlueprintsByChat.get(chatId);
    if (!blueprint) {
      log.warn(`No app blueprint found for chat ${chatId}`);
      return;
    }
    // The app is known only through the chat's row. If that is gone, the approval still goes
    // through.
    const chat = db.select().from(chats).where(eq(chats.id, chatId)).get();
    if (chat) updateApp(chat.appId, { needsAppBlueprint: false });
    else log.warn(`Chat ${chatId} not found when clearing needsAppBlueprint`);
    // Set on the object from appBlueprintsByChat, where the request for the open blueprint checks
    // the same flag.
    blueprint.approved = true;
    broadcastFromSender(sender, appBlueprintEvents.approved.channel, { chatId });
  });
}
