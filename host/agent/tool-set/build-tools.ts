/*
 * Turns the tools on offer into definitions that a model can call, keyed by name. The sub-agent's
 * role, or else the main turn, sets the context budget from which the usual result length follows.
 * One wrapper serves the whole set, because its loop stop and its order of changes must span all
 * the tools. In ask mode the executor runs without that wrapper.
 */
import { subAgentRoleBudgets, subAgentTextCap } from "../sub-agents/roles.ts";
import { createCallWrapper } from "./call-wrapper.ts";
import { createExecutor } from "./executor.ts";
import { objectToolSchema } from "./described-input.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import { isToolOffered } from "./tool-filter.ts";
import type { AgentTool, AgentToolSet } from "./tool.ts";

const mainTurnContextBudget = 8000;
/** An answer in ask mode may rest on whole files. */
const askModeLength = 100_000;

/** The tools of one turn or one sub-agent run. */
export function buildLocalAgentTools(
  tools: readonly AgentTool[],
  options: LocalAgentToolOptions,
): AgentToolSet {
  const role = options.agentTaskContext?.agentRole;
  const contextBudget = role ? subAgentRoleBudgets[role].contextBudget : mainTurnContextBudget;
  const usualLength = subAgentTextCap(contextBudget);
  const wrap = createCallWrapper(options);
  const isAsking = options.chatMode === "ask";

  const offered = tools.filter((tool) => isToolOffered(tool, options));
  return Object.fromEntries(
    offered.map((tool) => {
      // With a lengthFactor of 2 a tool gets twice the usual length, and without one exactly the
      // usual. Ask mode ignores the factor.
      const maxLength = isAsking ? askModeLength : usualLength * (tool.lengthFactor ?? 1);
      const execute = createExecutor(tool, options, maxLength);
      const definition = {
        description: tool.description,
        inputSchema: objectToolSchema(tool.input),
        execute: isAsking ? execute : wrap(tool, execute, maxLength),
      };
      return [tool.name, definition];
    }),
  );
}
