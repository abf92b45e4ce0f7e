import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { listEnabledMcpServers } from "./mcp-servers.ts";
import type { AgentServices } from "./services.ts";
import { subAgentResultCache } from "./sub-agents/result-cache.ts";
import { createSubAgentRuntime } from "./sub-agents/runtime.ts";
import { buildLocalAgentTools } from "./tool-set/build-tools.ts";
import type { AgentTool, AgentToolSet } from "./tool-set/tool.ts";
import { listCatalogTools, listTurnOnlyTools } from "./tools/index.ts";

/** In tokens; what local models have at first. */
const smallWindow = 32_768;

/** The way to the plugins, which the user has switched on for any model, and what its sub-agents are told of. */
const pluginTools = new Set(["list_mcp_servers", "spawn_subagent", "read_office_file"]);

function isUsable(tool: AgentTool, turn: TurnToolContext): boolean {
  if (turn.settings.agentToolConsents?.[tool.name] === "never") return false;
  if (tool.needsCode && turn.isChatProject) return false;
  return tool.isUsable?.(turn) ?? true;
}

/** The user has switched it on for this turn. */
const isWanted = (tool: AgentTool, turn: TurnToolContext): boolean =>
  turn.usesPlanner && tool.isUsable?.({ ...turn, usesPlanner: false }) === false;

/** The tools of a chat turn's main agent, with the sub-agents that it may spawn. */
export function buildTurnTools(
  services: AgentServices,
  context: TurnToolContext,
  contextWindow = Infinity,
): AgentToolSet {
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

  // A chat project has few tools, and they are for other work.
  const takesAll = contextWindow > smallWindow || turn.isChatProject;
  const hasPlugins = listEnabledMcpServers().length > 0;
  const isNeeded = ({ name, isEssential }: AgentTool) =>
    isEssential || (hasPlugins && pluginTools.has(name));
  const toolbox = listCatalogTools(services).filter(
    (tool) => isUsable(tool, turn) && (takesAll || isNeeded(tool) || isWanted(tool, turn)),
  );
  const turnOnly = [...listTurnOnlyTools(turn), ...services.turnTools(turn)];
  return buildLocalAgentTools([...toolbox, ...turnOnly], {
    ...turn,
    ...createSubAgentRuntime({ turn, toolbox, mcp: services.mcp }),
    readConsents: () => readSettings().agentToolConsents,
  });
}
