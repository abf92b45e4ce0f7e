import { errorMessage } from "#bridge/shared/errors.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { checkAllowedFiles, runAgentToolGuard } from "./guard.ts";
import { describeIgnoredFields, parseToolInput, restoreInput } from "./input.ts";
import type { LocalAgentToolOptions } from "./options.ts";
import { stringifyToolOutput } from "./output.ts";
import {
  type AgentTool,
  type Approval,
  skipped,
  type ToolCall,
  type ToolExecutor,
  ToolFailure,
} from "./tool.ts";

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
  return async (input, callOptions) => {
    const output = await run(input, callOptions);
    // A tool may cut a text within an emoji, and providers reject a request that holds half of one.
    return quoteVelkrinTags(output.toWellFormed());
  };
}

function createRunner(tool: AgentTool, options: LocalAgentToolOptions, maxLength: number) {
  const startedAt = Date.now();
  return async (
    sent: unknown,
    { abortSignal, toolCallId, isApproved, messages }: Parameters<ToolExecutor>[1],
  ): Promise<string> => {
    const unchecked = restoreInput(sent) ?? {};
    options.knownFiles.beginCall(messages);
    try {
      const refusal = runAgentToolGuard(tool.name, options);
      if (refusal) throw skipped(refusal);
      let input = parseToolInput(tool.input, unchecked);
      const places = tool.scopedPaths?.(input) ?? [];
      for (const path of places) {
        const outOfScope = checkAllowedFiles(options, path);
        if (outOfScope) throw skipped(outOfScope);
      }
      const begin = () => {
        abortSignal?.throwIfAborted();
        if (toolCallId) options.onToolCallBegun?.(toolCallId);
      };
      const asker = { ...options, abortSignal, toolCallId };
      const ask: ToolCall["ask"] = async (question) => {
        const evenAlways = question.evenAlways || isApproved === false;
        return !isApproved && (await askUser(tool.name, { ...question, evenAlways }, asker));
      };
      const call = { ...asker, begin, ask, places, startedAt, maxLength };
      // Before anything is claimed: the user may take minutes.
      const approval = await tool.asksFirst?.(input, call);
      if (approval) {
        await ask(approval);
        ({ input } = approval);
      }
      // The call may have waited for an approval while the turn was cancelled.
      abortSignal?.throwIfAborted();
      if (!tool.beginsItself) begin();
      const output = await tool.run(input, call);
      // A record is read as JSON.
      return typeof output === "string"
        ? output + describeIgnoredFields(tool.input, unchecked)
        : stringifyToolOutput(output);
    } catch (error) {
      const reason = error instanceof ToolFailure ? error.reason : {};
      if (toolCallId) options.onToolCallFailed?.(toolCallId, reason);
      if (error instanceof ToolFailure) return error.message;
      return `${tool.failure(unchecked)}: ${errorMessage(error)}`;
    }
  };
}

async function askUser(
  toolName: string,
  { description, shown, evenAlways }: Omit<Approval<unknown>, "input">,
  {
    readConsents,
    requestToolConsent,
    abortSignal,
    toolCallId,
  }: LocalAgentToolOptions & Pick<ToolCall, "abortSignal" | "toolCallId">,
): Promise<boolean> {
  if (readConsents()?.[toolName] === "always" && !evenAlways) return false;
  if (!requestToolConsent)
    throw skipped("The call was not run because user approval is unavailable.");
  const isApproved = await requestToolConsent({
    toolName,
    toolDescription: description,
    inputPreview: JSON.stringify(shown, null, 2),
    abortSignal,
    toolCallId,
  });
  if (isApproved === null)
    throw skipped("The user has not answered whether this may run, so it was not run.");
  if (!isApproved) throw skipped("The call was declined and was not run.");
  return true;
}
