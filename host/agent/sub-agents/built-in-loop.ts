/*
 * Runs one subtask as a streamed conversation between a model and its tools, and condenses it into
 * a `SubtaskResult`. While the stream is read, the token usage of the steps is reported and the
 * ended calls are gathered with their failures; afterwards the finished steps supply the text, the
 * actions and the token sums. The status is built in layers: a text counts as complete until
 * failed changes lower it, and an early end of the stream overrides both. Without any text, the
 * list of actions stands in for the report.
 */
import { isStepCount, type StepResult, streamText } from "ai";
import { isRecord } from "#bridge/shared/json.ts";
import {
  type EndedCall,
  hasChanged,
  listFailedChanges,
  nothingDone,
} from "#host/chat/stream/failed-changes.ts";
import { hasWrittenCall } from "#host/chat/stream/written-call.ts";
import {
  describeEarlyEnd,
  explainBrokenToolCall,
  lengthOnlyTextOutput,
  toolOutputOf,
} from "#host/models/text-stream.ts";
import { holdsOutsideText, mayReadOthers } from "../tool-set/outside-text.ts";
import type { AgentToolSet } from "../tool-set/tool.ts";
import {
  joinTexts,
  maxKeptActions,
  previewOf,
  type SubAgentAction,
  type Subtask,
  type SubtaskResult,
  type SubtaskTools,
} from "./subtask.ts";

/**
 * Limits the lines in the text of an unfinished run; its notes still name the tools of the whole
 * list of actions.
 */
const listedActions = 8;

/** Calls the model with its tools until it answers in words or has used its steps. */
export async function runBuiltInLoop(
  subtask: Subtask,
  { tools, hidden, failures }: SubtaskTools,
): Promise<SubtaskResult> {
  const { abortSignal, maxSteps } = subtask;
  const result = streamText({
    ...subtask.callSettings,
    model: subtask.model,
    instructions: subtask.systemPrompt,
    messages: [{ role: "user", content: subtask.prompt }],
    tools,
    // Worked out anew before each step, so a tool that a search takes out of `hidden` during one
    // step can be called in the next. Without `hidden`, all tools are active.
    prepareStep: () => ({ activeTools: Object.keys(tools).filter((name) => !hidden?.has(name)) }),
    stopWhen: isStepCount(maxSteps),
    maxRetries: 1,
    abortSignal,
    output: lengthOnlyTextOutput(),
    repairToolCall: explainBrokenToolCall,
    // The stream carries the error too; the default would print it with the request's body.
    onError: () => {},
  });
  let earlyEnd: string | undefined;
  let stepIndex = 0;
  const calls: EndedCall[] = [];
  for await (const part of result.stream) {
    // `onError` swallows the error, so it must be thrown here to reach the caller.
    if (part.type === "error") throw part.error;
    if (part.type === "finish-step") {
      subtask.onTokensUsed(part.usage);
      stepIndex++;
    }
    if (part.type === "tool-result" || part.type === "tool-error") {
      // A thrown tool error counts as failed by itself: the empty object has no `wasSkipped`. A
      // normal result is a failure only if `failures` holds its id.
      const failure = part.type === "tool-error" ? {} : failures.get(part.toolCallId);
      // Some providers use an id again in the next step.
      failures.delete(part.toolCallId);
      calls.push({
        tool: part.toolName,
        input: isRecord(part.input) ? part.input : {},
        output: String(toolOutputOf(part)),
        ...(failure && { failure: failure.wasSkipped ? "skipped" : "failed" }),
        begin: stepIndex,
        end: stepIndex,
      });
    }
    if (part.type === "finish") earlyEnd = describeEarlyEnd(part);
  }
  // A stream may also end quietly on an abort. Without this, the steps so far would pass for a
  // result.
  abortSignal.throwIfAborted();

  const steps = await result.steps;
  const actions = steps.flatMap(actionsOf);
  // The words of the last step are the report. If it has none, the texts of all steps are joined,
  // so `text` is empty only when no step wrote anything.
  const text = steps.at(-1)?.text.trim() || joinTexts(steps.map((step) => step.text));
  // The order of the spreads matters, since the later one wins: `judge` may replace "complete",
  // and `earlyEnd` replaces the status and notes of either branch.
  return {
    ...(text
      ? {
          status: "complete",
          text,
          notes: "Subtask completed successfully.",
          ...judge(calls, text, Object.keys(tools)),
        }
      : describeUnfinished(actions, maxSteps)),
    ...(earlyEnd && { status: "partial", text: text || "No outputs.", notes: earlyEnd }),
    hasReadOutsideText: steps.some(
      ({ content, toolCalls }) =>
        content.some((part) => holdsOutsideText(toolOutputOf(part))) ||
        toolCalls.some(({ toolName, input }) =>
          mayReadOthers(toolName, JSON.stringify(input), subtask.isChatProject),
        ),
    ),
    inputTokens: steps.reduce((sum, { usage }) => sum + (usage.inputTokens ?? 0), 0),
    outputTokens: steps.reduce((sum, { usage }) => sum + (usage.outputTokens ?? 0), 0),
    actionsTaken: actions.slice(-maxKeptActions),
  };
}

/** Weak models report success, whatever has failed, or show the call that they meant. */
function judge(
  calls: readonly EndedCall[],
  report: string,
  toolNames: readonly string[],
): Pick<SubtaskResult, "status" | "notes"> | undefined {
  const failed = listFailedChanges(calls);
  // A report may also explain the calls of the app that it is about.
  if (hasWrittenCall(report) && toolNames.some((name) => report.includes(name)))
    failed.push("a call that is only text in the report");
  // Spreading undefined adds nothing, so the status of the caller stays "complete".
  if (failed.length === 0) return undefined;
  return {
    status: calls.some(hasChanged) ? "partial" : "blocked",
    notes: `${nothingDone} ${failed.join("; ")}`,
  };
}

/**
 * Looks for the end of a call within its own step only, so an id that is used again in a later
 * step cannot bring in the wrong output.
 */
function actionsOf({ toolCalls, content }: StepResult<AgentToolSet>): SubAgentAction[] {
  return toolCalls.map(({ toolCallId, toolName, input }) => {
    // One that failed, too: without its error, it would count as done, and not be tried again.
    const end = content.find(
      (part) =>
        (part.type === "tool-result" || part.type === "tool-error") &&
        part.toolCallId === toolCallId,
    );
    return { tool: toolName, input, outputPreview: end && previewOf(toolOutputOf(end)) };
  });
}

function describeUnfinished(
  actions: SubAgentAction[],
  maxSteps: number,
): Pick<SubtaskResult, "status" | "text" | "notes"> {
  if (actions.length === 0)
    return {
      status: "partial",
      text: "No outputs.",
      notes: "Sub-agent terminated without taking action.",
    };
  // The newest actions are kept and numbered afresh: of ten, the third to the tenth are listed as
  // 1 to 8.
  const lines = actions
    .slice(-listedActions)
    .map(
      ({ tool, input, outputPreview }, index) =>
        `${index + 1}. ${tool}(${previewOf(input, 120)}) -> ${outputPreview || "completed"}`,
    );
  return {
    status: "partial",
    text: `Sub-agent reached step limit (${maxSteps}) before writing a final summary. Completed tool actions:\n${lines.join("\n")}`,
    notes: `Sub-agent reached its step limit (${maxSteps} steps). Tools used: ${actions.map(({ tool }) => tool).join(", ")}.`,
  };
}
