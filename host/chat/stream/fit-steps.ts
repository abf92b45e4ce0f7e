import type { ModelMessage } from "ai";
import type { AgentTodo } from "#bridge/contracts/agent.ts";
import { systemReminder } from "#bridge/shared/response-tags/attachment-tags.ts";
import { countTokens, estimateCall } from "#host/models/local/window.ts";
import { surround } from "../history/conversation.ts";

/** Each change costs what a provider has in its cache, so it makes room for several steps. */
const shareAfter = 0.6;
/** The last ones, which stay as long as they fit. */
const usualSteps = 2;
const maxTold = 50;
/** In tokens, of a result that makes no room. */
const shortResult = 300;

interface Call {
  system: string;
  tools: object | undefined;
  /** What there was before the answer began. The last message is its prompt. */
  before: readonly ModelMessage[];
  contextWindow: number;
  todos(): readonly AgentTodo[];
}

/**
 * Makes what is sent fit into the model's context window: a local server would cut off the prompt instead,
 * and any other refuse the request. First go the results of earlier answers, then the first steps of this
 * one, and of a single step that calls for too much the first results. To be called before each step, with
 * what it has returned for the step before.
 */
export function createStepFitter({ system, tools, before, contextWindow, todos }: Call) {
  const toldCalls: string[] = [];

  return (messages: ModelMessage[]): ModelMessage[] => {
    const prompt = before.at(-1);
    const estimate = (all: ModelMessage[]) => estimateCall({ prompt: [system, ...all], tools });
    const size = estimate(messages);
    if (prompt?.role !== "user" || size <= contextWindow) return messages;

    const earlier = messages.slice(0, before.length - 1);
    const start = leaveOutResults(earlier, size - contextWindow * shareAfter);
    const instructions: ModelMessage[] = [];
    const steps = messages.slice(before.length);
    const countSteps = () => steps.filter(({ role }) => role === "assistant").length;
    const isEnough = () => {
      const share = countSteps() > usualSteps ? shareAfter : 1;
      const all = [...start, prompt, ...instructions, ...steps];
      return countSteps() <= 1 || estimate(all) <= contextWindow * share;
    };
    while (!isEnough())
      do {
        const left = steps.shift()!;
        toldCalls.push(...describeCalls(left));
        if (left.role === "user" && typeof left.content === "string") instructions.push(left);
      } while (steps[0]?.role !== "assistant");
    const note = toldCalls.length > 0 && describeBeginning(toldCalls.slice(-maxTold), todos());
    const told = [...start, note ? surround(prompt, "", note) : prompt, ...instructions];
    const excess = estimate([...told, ...steps]) - contextWindow;
    return [...told, ...leaveOutResults(steps, excess)];
  };
}

/** The first long ones, until there are this many tokens less. */
function leaveOutResults(messages: readonly ModelMessage[], tokens: number): ModelMessage[] {
  let excess = tokens;
  return messages.map((message) => {
    if (message.role !== "tool") return message;
    const content = message.content.map((part) => {
      if (excess <= 0 || part.type !== "tool-result") return part;
      const size = countTokens(JSON.stringify(part));
      if (size < shortResult) return part;
      excess -= size;
      return { ...part, output: { type: "text" as const, value: leftOutResult } };
    });
    return { ...message, content };
  });
}

const leftOutResult =
  "This result is left out, because all of them together are too long for you. Call the tool again, with fewer others, when you need it.";

function describeBeginning(calls: readonly string[], todos: readonly AgentTodo[]): string {
  const lines = [
    "You have already begun with this. To save room, your first steps are left out below. They called, in this order:",
    ...calls,
    ...(todos.length > 0 ? ["Your task checklist was then:"] : []),
    ...todos.map(({ status, content }) => `- [${status}] ${content}`),
  ];
  return systemReminder(lines.join("\n"));
}

function describeCalls({ role, content }: ModelMessage): string[] {
  if (role !== "assistant" || typeof content === "string") return [];
  return content.flatMap((part) => {
    if (part.type !== "tool-call") return [];
    const [first = ""] = Object.values(part.input ?? {}).filter((one) => typeof one === "string");
    return `- ${part.toolName} ${first.slice(0, 100).toWellFormed()}`.trimEnd();
  });
}
