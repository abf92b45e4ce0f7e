import { passMissionGate } from "../missions/gate.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import { truncateToolOutput } from "./output.ts";
import { type AgentTool, type ToolEffect, toolEffects, type ToolExecutor } from "./tool.ts";

const rememberedCalls = 10;
export const maxEqualCalls = 3;

export interface AgentToolCallRecord {
  name: string;
  /** The input as JSON. */
  args: string;
}

export function countEqualCalls(history: AgentToolCallRecord[], call: AgentToolCallRecord): number {
  return history.filter(({ name, args }) => name === call.name && args === call.args).length;
}

/** The wrapper of one tool set: stops loops, asks for mission approvals and caps each result. */
export function createCallWrapper(options: LocalAgentToolOptions) {
  let callHistory: (AgentToolCallRecord & { effect: ToolEffect })[] = [];

  return function wrapAgentToolCall(
    { name, effect }: AgentTool,
    execute: ToolExecutor,
    maxLength: number,
  ): ToolExecutor {
    return async (input, callOptions) => {
      // Recorded before the first wait, so that the calls of one step see each other.
      const call = { name, effect, args: JSON.stringify(input) };
      if (countEqualCalls(callHistory.slice(-rememberedCalls), call) >= maxEqualCalls) {
        if (callOptions.toolCallId) options.onToolCallFailed?.(callOptions.toolCallId);
        return `ERROR: You have repeatedly called ${name} with the exact same arguments and it is failing or not progressing. The system has blocked this call to prevent an infinite loop. You MUST stop repeating this action and try a completely different approach.`;
      }
      callHistory.push(call);

      const gated = { names: [name], input, defaultBot: "Mission worker" };
      const refusal = await passMissionGate(options, {
        ...gated,
        abortSignal: callOptions.abortSignal,
      });
      if (refusal) return refusal;

      const result = await execute(input, callOptions);
      // Reading again after a change is no repetition, nor is restarting the app after an edit.
      if (effect !== "reads")
        callHistory = callHistory.filter(
          (earlier) => toolEffects.indexOf(earlier.effect) >= toolEffects.indexOf(effect),
        );
      // Nor is reading a web page again after another step in the browser.
      if (name === "browser_automation")
        callHistory = callHistory.filter(
          (earlier) => earlier.name !== name || earlier.args === call.args,
        );
      return truncateToolOutput(result, maxLength);
    };
  };
}
