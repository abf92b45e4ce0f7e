/*
 * Answers a page's bootstrap request and takes its later reports of focus, visible entities and
 * chat tabs. What it knows comes from two places: the window registry, which ties the sender to a
 * session, and the window infrastructure, which may be absent, so that each use of it has a
 * fallback or is skipped.
 */
import {
  type WindowBootstrap,
  windowInfrastructureContracts,
} from "#bridge/contracts/window-infrastructure.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { getWindowInfrastructure } from "../window-infrastructure.ts";
import { findAppIdOf } from "./entities.ts";

/** Tells a page its session and what it missed, and receives what the window shows from then on. */
export function registerWindowSessionHandlers(): void {
  const { bootstrap, isUserAtChat, setFocused, setVisibleEntities, setChatTabOwnership } =
    windowInfrastructureContracts;

  registerContractHandler(bootstrap, ({ sender }, { lastSeenQueryInvalidationEpoch }) => {
    const windowSessionId = windowRegistry.ensureRegistered(sender);
    const missed = queryInvalidationBus.synchronize(lastSeenQueryInvalidationEpoch);
    const controller = getWindowInfrastructure();
    // Without a controller the page counts as the sole window: it may migrate the old session, and
    // its own id is the only one to restore.
    return {
      windowSessionId,
      currentQueryInvalidationEpoch: missed.currentEpoch,
      missedInvalidations: missed.invalidations,
      recoveryScopes: missed.recoveryScopes,
      ...initialEntityOf(windowSessionId),
      mayMigrateLegacyChatTabSession:
        controller?.mayMigrateLegacyChatTabSession(windowSessionId) ?? true,
      restorableWindowSessionIds: controller?.restorableWindowSessionIds() ?? [windowSessionId],
    };
  });
  registerContractHandler(
    isUserAtChat,
    (_event, { chatId }) => getWindowInfrastructure()?.isUserAtChat(chatId) ?? false,
  );
  registerContractHandler(setFocused, ({ sender }) =>
    windowRegistry.setFocused(windowRegistry.ensureRegistered(sender)),
  );
  registerContractHandler(setVisibleEntities, ({ sender }, entities) => {
    const windowSessionId = windowRegistry.ensureRegistered(sender);
    // The controller needs the report too, as it answers `isUserAtChat` and names the entity with
    // which the session's next bootstrap begins.
    windowRegistry.setVisibleEntities(windowSessionId, entities);
    getWindowInfrastructure()?.setVisibleEntities(windowSessionId, entities);
  });
  registerContractHandler(setChatTabOwnership, ({ sender }, tabs) =>
    windowRegistry.setChatTabOwnership(windowRegistry.ensureRegistered(sender), tabs),
  );
}

/** What the window opens first; an entity that was deleted meanwhile is forgotten. */
function initialEntityOf(
  windowSessionId: string,
): Pick<WindowBootstrap, "initialEntity" | "initialChatAppId"> {
  const controller = getWindowInfrastructure();
  const initialEntity = controller?.initialEntityForSession(windowSessionId);
  // Spread into the bootstrap answer, an empty object leaves both fields out.
  if (!initialEntity) return {};
  const appId = findAppIdOf(initialEntity);
  if (appId === undefined) {
    // An empty list clears the controller's record, so the next bootstrap does not look for the
    // deleted entity again.
    controller?.setVisibleEntities(windowSessionId, []);
    return {};
  }
  // A chat of app 2 yields the chat and `initialChatAppId: 2`; for an app, `false` is spread,
  // which adds nothing.
  return { initialEntity, ...(initialEntity.kind === "chat" && { initialChatAppId: appId }) };
}
