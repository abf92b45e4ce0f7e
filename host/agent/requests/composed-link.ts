import { agentContracts } from "#bridge/contracts/agent.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";

export function registerComposedLinkHandler(): void {
  registerContractHandler(agentContracts.isComposedLink, async (_event, { address, chatId }) => {
    // With what the tools bring along, which a start does not need.
    const { isComposedLink } = await import("../tools/composed-texts.ts");
    return isComposedLink(address, chatId);
  });
}
