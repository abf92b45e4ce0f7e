import { errorMessage } from "#bridge/shared/errors.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { keepIgnoredFiles } from "#host/apps/turn-files.ts";
import { checkAllowedFiles, runAgentToolGuard } from "./guard.ts";
import { parseToolInput, restoreInput } from "./input.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import { stringifyToolOutput } from "./output.ts";
import { type AgentTool, type ToolExecutor, ToolFailure } from "./tool.ts";

/**
 * Never throws: the model reads each refusal and failure as a text, and can change course. Response
 * tags in what a tool returns are quotes, and stay quotes when the model repeats them.
 */
export function createExecutor(
  tool: AgentTool,
  options: LocalAgentToolOptions,
  maxLength: number,
): ToolExecutor {
  const run = createRunner(tool, options, maxLength);
  return async (input, callOptions) => quoteVelkrinTags(await run(input, callOptions));
}

function createRunner(tool: AgentTool, options: LocalAgentToolOptions, maxLength: number) {
  const startedAt = Date.now();
  return async (
    sent: unknown,
    { abortSignal, toolCallId, isApproved = false }: Parameters<ToolExecutor>[1],
  ): Promise<string> => {
    const unchecked = restoreInput(sent) ?? {};
    try {
      const refusal = runAgentToolGuard(tool.name, options);
      if (refusal) throw new ToolFailure(refusal);
      const input = parseToolInput(tool.input, unchecked);
      const paths = tool.scopedPaths?.(input) ?? [];
      for (const path of paths) {
        const outOfScope = checkAllowedFiles(options, path);
        if (outOfScope) throw new ToolFailure(outOfScope);
      }
      if (paths.length > 0 && tool.effect !== "reads") await keepIgnoredFiles(options, paths);
      // The call may have waited for an approval while the turn was cancelled.
      abortSignal?.throwIfAborted();
      return stringifyToolOutput(
        await tool.run(input, { ...options, abortSignal, startedAt, maxLength, isApproved }),
      );
    } catch (error) {
      if (toolCallId) options.onToolCallFailed?.(toolCallId);
      if (error instanceof ToolFailure) return error.message;
      return `${tool.failure(unchecked)}: ${errorMessage(error)}`;
    }
  };
}
