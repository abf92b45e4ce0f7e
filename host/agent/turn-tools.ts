import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import type { AgentServices } from "./services.ts";
import { subAgentResultCache } from "./sub-agents/result-cache.ts";
import { createSubAgentRuntime } from "./sub-agents/runtime.ts";
import { buildLocalAgentTools } from "./tool-set/build-tools.ts";
import type { AgentTool, AgentToolSet } from "./tool-set/tool.ts";
import { listCatalogTools, listTurnOnlyTools } from "./tools/index.ts";

function isUsable(tool: AgentTool, turn: TurnToolContext): boolean {
  if (turn.settings.agentToolConsents?.[tool.name] === "never") return false;
  if (tool.needsCode && turn.isChatProject) return false;
  return tool.isUsable?.(turn) ?? true;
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

  const toolbox = listCatalogTools(services).filter((tool) => isUsable(tool, turn));
  const turnOnly = [...listTurnOnlyTools(turn), ...services.turnTools(turn)];
  return buildLocalAgentTools([...toolbox, ...turnOnly], {
    ...turn,
    ...createSubAgentRuntime({ turn, toolbox, mcp: services.mcp }),
    agentToolConsents: turn.settings.agentToolConsents,
  });
}
