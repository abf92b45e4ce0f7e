import { agentContracts } from "#bridge/contracts/agent.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";

export function registerComposedLinkHandler(): void {
  registerContractHandler(agentContracts.isComposedLink, async (_event, { address, place }) => {
    // With what the tools bring along, which a start does not need.
    const { findAuthors, isComposedLink } = await import("../tools/composed-links.ts");
    const chatIds = "chatId" in place ? [place.chatId] : findAuthors(address, place);
    const found = await Promise.all(chatIds.map((chatId) => isComposedLink(address, chatId)));
    return found.includes(true);
  });
}
