import { agentContracts } from "#bridge/contracts/agent.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { agentToolCatalog } from "../tool-set/catalog.ts";

export function registerAgentToolConsentHandlers(): void {
  registerContractHandler(agentContracts.getTools, () => {
    const { agentToolConsents } = readSettings();
    return agentToolCatalog.map((tool) => ({
      ...tool,
      consent: agentToolConsents?.[tool.name] ?? (tool.isAllowedByDefault ? "always" : "ask"),
    }));
  });

  registerContractHandler(agentContracts.setConsent, (_event, { toolName, consent }) => {
    const { agentToolConsents } = readSettings();
    writeSettings({ agentToolConsents: { ...agentToolConsents, [toolName]: consent } });
  });
}
