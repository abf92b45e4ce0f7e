import { agentContracts } from "#bridge/contracts/agent.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";

export function registerComposedLinkHandler(): void {
  registerContractHandler(agentContracts.isComposedLink, async (_event, { address, place }) => {
    // With what the tools bring along, which a start does not need.
    const { isComposedInFile, isComposedLink } = await import("../tools/composed-links.ts");
    return "chatId" in place
      ? isComposedLink(address, place.chatId)
      : isComposedInFile(address, place);
  });
}
