import { agentContracts } from "#bridge/contracts/agent.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";

export function registerComposedLinkHandler(): void {
  registerContractHandler(agentContracts.isComposedLink, async (_event, { address, place }) => {
    // With what the tools bring along, which a start does not need.
    const { findAuthor, isComposedLink } = await import("../tools/composed-texts.ts");
    const chatId = "chatId" in place ? place.chatId : findAuthor(address, place.appId);
    return chatId !== undefined && isComposedLink(address, chatId);
  });
}
