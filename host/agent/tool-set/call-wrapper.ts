import { passMissionGate } from "../missions/gate.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import { truncateToolOutput } from "./output.ts";
import { RepeatedCalls } from "./repeated-calls.ts";
import type { AgentTool, ToolExecutor } from "./tool.ts";

/** The wrapper of one tool set: stops loops, asks for mission approvals and caps each result. */
export function createCallWrapper(options: LocalAgentToolOptions) {
  const calls = new RepeatedCalls({ remembered: 10 });
  /** The calls that change something, up to the latest. */
  let lastChange: Promise<unknown> = Promise.resolve();

  return function wrapAgentToolCall(
    { name, effect, runsBeside, asksFirst, mayAsk }: AgentTool,
    execute: ToolExecutor,
    maxLength: number,
  ): ToolExecutor {
    async function run(...[input, callOptions]: Parameters<ToolExecutor>): Promise<unknown> {
      const changes = lastChange;
      const end = calls.begin(name, input, effect);
      if (!end) {
        if (callOptions.toolCallId) options.onToolCallFailed?.(callOptions.toolCallId, {});
        return `ERROR: You have repeatedly called ${name} with the exact same arguments and it is failing or not progressing. The system has blocked this call to prevent an infinite loop. You MUST stop repeating this action and try a completely different approach.`;
      }

      const { refusal, isApproved } = await passMissionGate(options, {
        names: [name],
        input,
        defaultBot: "Mission worker",
        staysInProject: !asksFirst && !mayAsk,
        abortSignal: callOptions.abortSignal,
      });
      if (refusal && callOptions.toolCallId)
        options.onToolCallFailed?.(callOptions.toolCallId, { wasSkipped: true });
      await changes;
      const result = refusal ?? (await execute(input, { ...callOptions, isApproved }));
      end(result);
      return truncateToolOutput(result, maxLength);
    }

    // The calls of one response start together, but a model means them in their order.
    return (input, callOptions) => {
      const result = run(input, callOptions);
      if (effect !== "reads" && !runsBeside) lastChange = result.catch(() => {});
      return result;
    };
  };
}
