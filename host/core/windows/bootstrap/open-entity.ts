/*
 * Decides which window brings up a chat and opens a new one when none fits. A focus request first
 * finds a target session in the registry, then tries to reveal that window and send it to the
 * chat; if the window is gone, it falls through to a new one. New windows come from the controller
 * set elsewhere at startup, and the answer is the session of the window used.
 */
import {
  windowInfrastructureContracts,
  windowInfrastructureEvents,
} from "#bridge/contracts/window-infrastructure.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { type WindowRegistry, windowRegistry } from "#bridge/host/window-registry.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { EntityRef } from "#bridge/shared/window-sessions.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import { revealWindow } from "../product-windows.ts";
import { getWindowInfrastructure } from "../window-infrastructure.ts";
import { requireAppIdOf } from "./entities.ts";

const log = createLogger("window_infrastructure");

export interface OpenEntityServices {
  /** The shell's windows; none before it has started. */
  openWindows(): readonly ShellWindow[];
  isMultiWindowEnabled(): boolean;
}

/** Opens apps and chats in a window of their own, or brings up the window that has the chat. */
export function registerOpenEntityHandlers(services: OpenEntityServices): void {
  const { openEntityInNewWindow, focusChat } = windowInfrastructureContracts;

  registerContractHandler(openEntityInNewWindow, (_event, entity) => openInNewWindow(entity));

  registerContractHandler(focusChat, (_event, { chatId }) => {
    const chat: EntityRef = { kind: "chat", id: chatId };
    // Fails for a deleted chat before any window is revealed or opened.
    const appId = requireAppIdOf(chat);
    const target = findWindowForEntity(windowRegistry, chat, services.isMultiWindowEnabled());
    const windows = services.openWindows();
    if (target && navigateExistingWindowToChat(windowRegistry, windows, target, { chatId, appId }))
      return { windowSessionId: target };
    return openInNewWindow(chat);
  });
}

async function openInNewWindow(entity: EntityRef): Promise<{ windowSessionId: string }> {
  const controller = getWindowInfrastructure();
  if (!controller)
    throw new VelkrinStudioError("Window product controller is not ready", ErrorKind.Precondition);
  // The app id is not needed here; the call is made because it throws when the entity does not
  // exist.
  requireAppIdOf(entity);
  return { windowSessionId: await controller.openEntityInNewWindow(entity) };
}

/** The session of the window that should show the chat; absent when a new one should. */
function findWindowForEntity(
  registry: WindowRegistry,
  entity: EntityRef,
  multiWindowEnabled: boolean,
): string | undefined {
  // A window that shows the entity goes before one that merely owns its tab.
  const [showing] = registry.findWindowsShowing(entity);
  if (showing) return showing;
  const [owning] = entity.kind === "chat" ? registry.findWindowsOwningChat(entity.id) : [];
  if (owning) return owning;
  const live = registry.liveEndpoints();
  const [first] = live;
  // With several windows allowed, an open one is reused only if it is the sole one: one live
  // window is taken, two give undefined and so a new window. With one window allowed, two live
  // ones still lead to reuse.
  if (!first || (multiWindowEnabled && live.length !== 1)) return undefined;
  // The first live window is the fallback when routing names none.
  return (
    registry.routePresentation({ effect: "ordinary", entity }) ??
    registry.sessionForWebContents(first.id)
  );
}

/** Shows the chat in the window of that session; false when the window turns out to be gone. */
function navigateExistingWindowToChat(
  registry: WindowRegistry,
  windows: readonly ShellWindow[],
  windowSessionId: string,
  chat: { chatId: number; appId: number },
): boolean {
  const endpoint = registry.endpointForSession(windowSessionId);
  if (!endpoint) return false;
  try {
    // The registry knows endpoints and the shell knows windows; the page id links the two.
    const window = windows.find(({ page }) => page.id === endpoint.id);
    if (window && !endpoint.isDestroyed()) {
      revealWindow(window);
      endpoint.send(windowInfrastructureEvents.navigateToChat.channel, chat);
      return true;
    }
  } catch (error) {
    log.warn("Failed to route chat navigation to an existing window", error);
  }
  // Reached when no usable window was found and also when revealing or sending threw. Dropping the
  // endpoint keeps the next search from choosing it again.
  registry.unregister(endpoint.id);
  return false;
}
