import { type InterestServices, registerInterestHandlers } from "./interests.ts";
import { type OpenEntityServices, registerOpenEntityHandlers } from "./open-entity.ts";
import { registerChatTabTransferHandlers } from "./transfer-requests.ts";
import { registerWindowSessionHandlers } from "./window-session.ts";

/** Handles the requests by which windows find their place beside each other. */
export function registerWindowInfrastructureHandlers(
  services: OpenEntityServices & InterestServices,
): void {
  registerWindowSessionHandlers();
  registerOpenEntityHandlers(services);
  registerChatTabTransferHandlers();
  registerInterestHandlers(services);
}
