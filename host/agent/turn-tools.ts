import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import type { AgentServices } from "./services.ts";
import { subAgentResultCache } from "./sub-agents/result-cache.ts";
import { createSubAgentRuntime } from "./sub-agents/runtime.ts";
import { listEnabledMcpServers } from "./mcp-servers.ts";
import { automationTools, codeTools } from "./tool-set/tool-groups.ts";
import { buildLocalAgentTools } from "./tool-set/build-tools.ts";
import type { AgentToolSet } from "./tool-set/tool.ts";
import { listCatalogTools, listTurnOnlyTools } from "./tools/index.ts";

/** What some tools need of the turn. A model pays for each description that it is sent. */
const requirements: Record<string, (turn: TurnToolContext) => unknown> = {
  execute_sandbox_script: ({ settings }) => settings.enableSandboxScriptExecution,
  explore_code: ({ settings }) => settings.enableCodeExplorer,
  generate_image: ({ settings }) => settings.selectedImageModel,
  generate_video: ({ settings }) => settings.selectedVideoModel,
  list_mcp_servers: () => listEnabledMcpServers().length > 0,
};

function isUsable(name: string, turn: TurnToolContext): boolean {
  if (turn.settings.agentToolConsents?.[name] === "never") return false;
  if (turn.isChatProject && codeTools.has(name)) return false;
  if (!turn.usesPlanner && automationTools.has(name)) return false;
  const requirement = requirements[name];
  return !requirement || Boolean(requirement(turn));
}

/** The tools of a chat turn's main agent, with the sub-agents that it may spawn. */
export function buildTurnTools(services: AgentServices, context: TurnToolContext): AgentToolSet {
  const forgetSubAgentResults = () => subAgentResultCache.invalidateApp(context.appId);
  // Anything may have happened to the app since the last turn.
  forgetSubAgentResults();
  const turn: TurnToolContext = {
    ...context,
    onFilesChanged() {
      forgetSubAgentResults();
      context.onFilesChanged();
    },
  };

  const toolbox = listCatalogTools(services).filter(({ name }) => isUsable(name, turn));
  const turnOnly = [...listTurnOnlyTools(turn), ...services.turnTools(turn)];
  return buildLocalAgentTools([...toolbox, ...turnOnly], {
    ...turn,
    ...createSubAgentRuntime({ turn, toolbox, mcp: services.mcp }),
    agentToolConsents: turn.settings.agentToolConsents,
  });
}
