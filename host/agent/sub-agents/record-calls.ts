import { errorMessage } from "#bridge/shared/errors.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { isLastingCall, type SubAgentCall } from "#host/chat/history/sub-agent-calls.ts";
import type { AgentTool, AgentToolSet, ToolExecutor } from "../tool-set/tool.ts";
import { previewOf } from "./subtask.ts";
import { recordCall } from "./task-records.ts";

/**
 * Records the calls of a sub-agent that change something while they run. A stop, a failing model or a
 * kill ends the run without a report, and whoever goes on with its work must not do them again.
 */
export function createCallRecorder(taskId: string, toolbox: readonly AgentTool[]) {
  const reading = new Set(
    toolbox.filter(({ effect }) => effect === "reads").map(({ name }) => name),
  );
  const calls = new Map<string, SubAgentCall>();
  const ends = new Map<string, (outputPreview: string) => void>();

  const record =
    (tool: string, execute: ToolExecutor, ofPlugin: boolean): ToolExecutor =>
    async (input, callOptions) => {
      const isLasting = ofPlugin || isLastingCall(tool, input);
      if (reading.has(tool) && !isLasting) return execute(input, callOptions);
      const { toolCallId = "", abortSignal } = callOptions;
      // Whole files can be read.
      const shown = mapTexts(input, (text) => previewOf(text));
      calls.set(toolCallId, { tool, input: shown, ...(isLasting && { isLasting }) });
      try {
        const output = await execute(input, callOptions);
        ends.get(toolCallId)?.(previewOf(output));
        return output;
      } catch (error) {
        // What was cancelled may have been done all the same.
        if (!abortSignal?.aborted) ends.get(toolCallId)?.(previewOf(errorMessage(error)));
        throw error;
      } finally {
        calls.delete(toolCallId);
        ends.delete(toolCallId);
      }
    };

  return {
    /** A call that waits for the user has done nothing yet. */
    onToolCallBegun(toolCallId: string): void {
      const call = calls.get(toolCallId);
      if (call && !ends.has(toolCallId)) ends.set(toolCallId, recordCall(taskId, call));
    },
    recordCalls: (tools: AgentToolSet, { ofPlugin = false } = {}): AgentToolSet =>
      Object.fromEntries(
        Object.entries(tools).map(([name, tool]) => [
          name,
          { ...tool, execute: record(name, tool.execute, ofPlugin) },
        ]),
      ),
  };
}
