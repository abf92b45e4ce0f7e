/*
 * Registers the requests with which a window reads, edits and approves the blueprint of a chat.
 * Reading and approval look it up with findBlueprint, while the edits hand changeBlueprint a
 * callback that alters the blueprint in place. Approval ends the review: from then on getOpen
 * answers null.
 */
import { randomUUID } from "node:crypto";
import { appBlueprintContracts, appBlueprintEvents } from "#bridge/contracts/app-blueprint.ts";
import { broadcastFromSender } from "#bridge/host/broadcast.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { approveBlueprint, changeBlueprint, findBlueprint } from "../app-blueprints.ts";
import { findChatAppId, updateApp } from "../app-records.ts";

const log = createLogger("app_blueprint_handlers");

/** Handles the requests by which a user reviews what the model wants to build. */
export function registerAppBlueprintHandlers(): void {
  const { getOpen, approve, editField, editVisual, addVisual, removeVisual } =
    appBlueprintContracts;

  registerContractHandler(getOpen, (_event, { chatId }) => {
    const blueprint = findBlueprint(chatId);
    // A missing blueprint and an approved one give the same answer, since neither leaves anything
    // to review.
    return blueprint && !blueprint.approved ? blueprint : null;
  });

  // From now on the model may build the app.
  registerContractHandler(approve, ({ sender }, { chatId }) => {
    const blueprint = findBlueprint(chatId);
    if (!blueprint) {
      log.warn(`No app blueprint found for chat ${chatId}`);
      return;
    }
    // A chat without an app is logged but doesn't stop the approval. The event goes out last,
    // after both the app and the blueprint have been dealt with.
    const appId = findChatAppId(chatId);
    if (appId === undefined) log.warn(`Chat ${chatId} not found when clearing needsAppBlueprint`);
    else updateApp(appId, { needsAppBlueprint: false });
    approveBlueprint(chatId, blueprint);
    broadcastFromSender(sender, appBlueprintEvents.approved.channel, { chatId });
  });

  registerContractHandler(editField, ({ sender }, { chatId, field, value }) => {
    changeBlueprint({ sender, chatId, operation: "edit" }, (blueprint) => {
      blueprint[field] = value;
    });
  });

  registerContractHandler(editVisual, ({ sender }, { chatId, visualId, field, value }) => {
    changeBlueprint({ sender, chatId, operation: "edit" }, ({ visuals }) => {
      const visual = visuals.find(({ id }) => id === visualId);
      // An unknown id is only logged, so the request still succeeds.
      if (visual) visual[field] = value;
      else log.warn(`No visual ${visualId} in the app blueprint of chat ${chatId}`);
    });
  });

  registerContractHandler(addVisual, ({ sender }, { chatId, ...visual }) => {
    // The first 8 characters of a UUID are the hex digits before its first hyphen, which makes an
    // id such as visual_3f2a9c1e.
    const visualId = `visual_${randomUUID().slice(0, 8)}`;
    // The operation is worded to fit into a refusal, as in "Cannot add visual to approved app
    // blueprint".
    const change = { sender, chatId, operation: "add visual to" };
    const isAdded = changeBlueprint(change, ({ visuals }) => {
      visuals.push({ id: visualId, ...visual });
    });
    // The other edits ignore the result, but here the caller would get the id of a visual that was
    // stored nowhere.
    if (!isAdded)
      throw notFoundError(`No app blueprint found for chat ${chatId} when adding visual`);
    return { visualId };
  });

  registerContractHandler(removeVisual, ({ sender }, { chatId, visualId }) => {
    changeBlueprint({ sender, chatId, operation: "remove visual from" }, (blueprint) => {
      // An id that isn't in the list leaves the same visuals, without an error.
      blueprint.visuals = blueprint.visuals.filter(({ id }) => id !== visualId);
    });
  });
}
