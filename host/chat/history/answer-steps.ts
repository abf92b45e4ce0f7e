import { posix } from "node:path";
import type { JSONObject, JSONValue } from "@ai-sdk/provider";
import type { AssistantModelMessage, ModelMessage, ToolResultPart } from "ai";
import { decodeXmlAttribute, decodeXmlText } from "#bridge/shared/escaping.ts";
import { isRecord } from "#bridge/shared/json.ts";
import { closedPart } from "../response-tags/closed-part.ts";
import { readPath } from "../response-tags/parsers.ts";

export interface CallStep {
  type: "call";
  id: string;
  tool: string;
  input: JSONObject;
  /** The answer ended, or the call was refused, before the tool could do anything. */
  hasNotBegun?: true;
}

export interface ResultStep {
  type: "result";
  id: string;
  tool: string;
  output: string;
  /** Absent for a success. */
  failure?: "failed" | "skipped";
}

/** What an answer thought, said and did, in its order. */
export type AnswerStep =
  | { type: "thought"; text: string }
  | { type: "text"; text: string }
  | CallStep
  | ResultStep;

const toolElement =
  /<velkrin-studio-mcp-tool-(call|result)\s([^>]*)>\n?(.*?)\n?<\/velkrin-studio-mcp-tool-\1>\n?/gs;
const toolElementEnd = /<\/velkrin-studio-mcp-tool-(?:call|result)>\n?/g;

/** Reads a stored answer, where tool calls and their results are elements among the texts. */
export function readAnswerSteps(answer: string): AnswerStep[] {
  const steps: AnswerStep[] = [];
  let end = 0;
  for (const match of closedPart(answer, toolElementEnd).matchAll(toolElement)) {
    const [element, kind, attributes = "", body = ""] = match;
    steps.push(...readProse(answer.slice(end, match.index)));
    end = match.index + element.length;
    const call = readCall(attributes);
    if (kind === "call") {
      const hasNotBegun = attributes.includes(' not-begun="true"');
      const input = readInput(body);
      steps.push({ type: "call", ...call, input, ...(hasNotBegun && { hasNotBegun }) });
    } else {
      const failure = attributes.includes(' was-refused="true"')
        ? "skipped"
        : attributes.includes(' is-error="true"') && "failed";
      const output = decodeXmlText(body);
      steps.push({ type: "result", ...call, output, ...(failure && { failure }) });
    }
  }
  return [...steps, ...readProse(answer.slice(end))];
}

/** A thought that was cut off has no end. */
function readProse(prose: string): AnswerStep[] {
  return prose
    .split(/(?=<think>)|(?<=<\/think>)/)
    .map((text) => ({
      type: text.startsWith("<think>") ? ("thought" as const) : ("text" as const),
      text: text.replaceAll(/^<think>|<\/think>$/g, ""),
    }))
    .filter(({ text }) => text.trim() !== "");
}

function readCall(attributes: string): { id: string; tool: string } {
  const valueOf = (name: string) =>
    decodeXmlAttribute(new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1] ?? "");
  const server = valueOf("server");
  return { id: valueOf("call-id"), tool: (server ? `${server}__` : "") + valueOf("tool") };
}

function readInput(json: string): JSONObject {
  try {
    const input = JSON.parse(json) as JSONValue;
    return isRecord(input) ? input : {};
  } catch {
    return {};
  }
}

/** One key for all ways in which a model names a file. */
export const toFileKey = (path: unknown): string =>
  posix.join("/", typeof path === "string" ? readPath(path) : "");

/** Some providers use an id again in the next step, so a result belongs to the latest such call. */
export function pairCalls(steps: readonly AnswerStep[]): Map<CallStep, ResultStep> {
  const latest = new Map<string, CallStep>();
  const pairs = new Map<CallStep, ResultStep>();
  for (const step of steps) {
    if (step.type === "call") latest.set(step.id, step);
    if (step.type !== "result") continue;
    const call = latest.get(step.id);
    if (call && !pairs.has(call)) pairs.set(call, step);
  }
  return pairs;
}

type AssistantPart = Exclude<AssistantModelMessage["content"], string>[number];

interface ModelStep {
  said: AnswerStep[];
  results: ResultStep[];
}

/**
 * As a model client takes them: all results of a message's calls in the message after it. Of calls that
 * run beside each other, one may end, or show a card, while another still runs.
 */
export function toModelMessages(steps: readonly AnswerStep[]): ModelMessage[] {
  const resultOf = pairCalls(steps);
  const awaited = new Set<ResultStep>();
  const modelSteps: ModelStep[] = [{ said: [], results: [] }];
  for (const step of steps) {
    let current = modelSteps.at(-1)!;
    if (step.type === "result") {
      awaited.delete(step);
      current.results.push(step);
      continue;
    }
    if (current.results.length > 0 && awaited.size === 0)
      modelSteps.push((current = { said: [], results: [] }));
    current.said.push(step);
    const result = step.type === "call" && resultOf.get(step);
    if (result) awaited.add(result);
  }
  return modelSteps.flatMap(({ said, results }): ModelMessage[] => [
    ...(said.length > 0 ? [toAssistantMessage(said)] : []),
    ...(results.length > 0 ? [{ role: "tool" as const, content: results.map(toResultPart) }] : []),
  ]);
}

function toAssistantMessage(steps: AnswerStep[]): AssistantModelMessage {
  const texts = steps.filter((step) => step.type === "text").map(({ text }) => text);
  const content = texts.length === steps.length ? texts.join("\n\n") : toAssistantParts(steps);
  return { role: "assistant", content };
}

function toResultPart({ id, tool, output }: ResultStep): ToolResultPart {
  return {
    type: "tool-result",
    toolCallId: id,
    toolName: tool,
    output: { type: "text", value: output },
  };
}

function toAssistantParts(steps: AnswerStep[]): AssistantPart[] {
  return steps.flatMap((step, index) => {
    if (step.type === "result") return [];
    if (step.type === "thought") return { type: "reasoning", text: step.text };
    if (step.type === "call")
      return { type: "tool-call", toolCallId: step.id, toolName: step.tool, input: step.input };
    // Some clients join the texts of a message as they are.
    const isFollowedByText = steps[index + 1]?.type === "text";
    return { type: "text", text: isFollowedByText ? `${step.text}\n\n` : step.text };
  });
}
