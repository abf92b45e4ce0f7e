import type { DeepLinkReceivedMessage } from "#bridge/contracts/misc.ts";
import type { ForceCloseDetectedMessage, TelemetryEventMessage } from "#bridge/contracts/system.ts";
import type {
  TransferredChatTab,
  windowInfrastructureEvents,
} from "#bridge/contracts/window-infrastructure.ts";
import type { EventPayload } from "#bridge/window/clients.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { BufferedEventBus } from "./buffered-event-bus.ts";

type ChatToShow = EventPayload<typeof windowInfrastructureEvents.navigateToChat>;

// The host sends these as soon as the page runs, which is before the views that handle them exist.
export const deepLinkBus = new BufferedEventBus<DeepLinkReceivedMessage>();
export const forceCloseBus = new BufferedEventBus<ForceCloseDetectedMessage>();
export const telemetryEventBus = new BufferedEventBus<TelemetryEventMessage>();
export const removeTransferredChatTabBus = new BufferedEventBus<TransferredChatTab>();
export const navigateToChatBus = new BufferedEventBus<ChatToShow>();

let isSubscribed = false;

/** Collects the host's events from now on, for the life of the page. */
export function subscribeShellEvents(): void {
  if (isSubscribed) return;
  isSubscribed = true;
  const { misc, system, windowInfrastructure } = ipcClient.events;
  misc.onDeepLinkReceived((link) => deepLinkBus.emit(link));
  system.onForceCloseDetected((data) => forceCloseBus.emit(data));
  system.onTelemetryEvent((event) => telemetryEventBus.emit(event));
  windowInfrastructure.onRemoveTransferredChatTab((tab) => removeTransferredChatTabBus.emit(tab));
  windowInfrastructure.onNavigateToChat((chat) => navigateToChatBus.emit(chat));
}
