import type { ModelMessage } from "ai";
import { readMissingAnswer } from "#bridge/shared/chat-turns/interruption.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import {
  type AnswerStep,
  type CallStep,
  pairCalls,
  type ResultStep,
  toModelMessages,
} from "./answer-steps.ts";
import { cutOutcome, readAnswerTags, type Verdict } from "./answer-tags.ts";
import { SHOWN_INSTEAD } from "./outdated-texts.ts";

export interface HistoryReader {
  /** Whether the new turn has a tool. What other tools did is told in words. */
  hasTool(name: string): boolean;
  /** In build mode a model changes files by tags, and sees its own short ones again. */
  writesTags: boolean;
  /** Some providers refuse a tool call without the thought that led to it. */
  needsThoughts: boolean;
  /** The name of the model. It may refuse the ids that another one gave to its calls. */
  model: string;
}

interface EarlierAnswer {
  messages: ModelMessage[];
  /**
   * What became of its changes. It belongs to the user's next message: in the answer's own words a
   * model would take it for the way to change files.
   */
  outcomes: string[];
}

const toolResultLimit = { length: 1800, head: 900, tail: 400 };
const maxThoughtLength = 300;

/** Tools whose results tell also a model without them what changed, or what the user said. */
const toldTools = new Set([
  "write_file",
  "search_replace",
  "delete_file",
  "rename_file",
  "copy_file",
  "add_dependency",
  "git_restore_file",
  "planning_questionnaire",
]);
/** A command or a sub-agent may have changed files, too. */
const changingTools = new Set([
  ...toldTools,
  "execute_command",
  "spawn_subagent",
  "plan_task_graph",
]);
changingTools.delete("planning_questionnaire");

export type StoredAnswer = Pick<MessageRow, "id" | "content" | "model" | "requestId"> & {
  steps: readonly AnswerStep[];
  verdict: Verdict;
  /** What its sub-agents did that have not reported. */
  unreportedCalls: string[];
};

interface View {
  /** Calls that are left out. */
  outdated: ReadonlySet<CallStep>;
  isShortened: boolean;
}

/**
 * Without an answer between them, the model takes two prompts for one, and carries out both. The user has often put the
 * second in the place of the first.
 */
const unansweredNote =
  "The message before this one got no answer, and nothing was done about it. Do what it asks only if this one still wants it.";

/** An answer as the model sees it in a later turn. */
export function viewEarlierAnswer(
  answer: StoredAnswer,
  reader: HistoryReader,
  { outdated, isShortened }: View,
): EarlierAnswer {
  if (readMissingAnswer(answer.content) !== undefined)
    return { messages: [], outcomes: [unansweredNote] };
  const { steps } = answer;
  const isOwn = answer.model === reader.model;
  const outcomes: string[] = [];
  const toldCalls: string[] = [];
  const openCalls: CallStep[] = [];
  const resultOf = pairCalls(steps);
  const ids = new Map<ResultStep, string>();

  const shown = steps.flatMap((step, index): AnswerStep[] => {
    if (step.type === "text") {
      const { text, outcomes: told } = readAnswerTags(step.text, answer.verdict, reader);
      outcomes.push(...told);
      return text.trim() === "" ? [] : [{ ...step, text }];
    }
    if (step.type === "thought") {
      const isNeeded = isOwn && reader.needsThoughts;
      return isNeeded
        ? [{ ...step, text: step.text.slice(0, maxThoughtLength).toWellFormed() }]
        : [];
    }
    if (step.type === "result") {
      const id = ids.get(step);
      return id === undefined
        ? []
        : [{ ...step, id, output: isShortened ? shorten(step) : step.output }];
    }
    const result = resultOf.get(step);
    if (!result) openCalls.push(step);
    if (!result || outdated.has(step)) return [];
    if (!reader.hasTool(step.tool)) {
      if (toldTools.has(step.tool)) toldCalls.push(tell(step, result));
      return [];
    }
    // Nine letters and digits suit every provider.
    const id = isOwn
      ? step.id
      : `${answer.id.toString(36).padStart(6, "0")}${index.toString(36).padStart(3, "0")}`.slice(
          -9,
        );
    ids.set(result, id);
    return [{ ...step, id }];
  });
  if (toldCalls.length > 0) outcomes.unshift(`Done in your last answer: ${toldCalls.join(" ")}`);
  const didSomething = outcomes.length > 0 || resultOf.size > 0;
  if (shown.length === 0 && didSomething) shown.push({ type: "text", text: "OK." });
  for (const [end, calls] of Map.groupBy(openCalls, describeOpenEnd))
    outcomes.push(`${end}: ${calls.map(name).join(" ")}`);
  outcomes.push(...answer.unreportedCalls);
  if (mayHaveChanged(steps)) outcomes.push(...nameRevisionBefore(answer, reader));
  return { messages: toModelMessages(shown), outcomes };
}

const delegatingTools = new Set(["spawn_subagent", "plan_task_graph"]);
/** Whether an answer ended while its sub-agents worked. */
export function hasCutSubAgent(steps: readonly AnswerStep[]): boolean {
  const resultOf = pairCalls(steps);
  return steps.some(
    (step) => step.type === "call" && delegatingTools.has(step.tool) && !resultOf.has(step),
  );
}

export const mayHaveChanged = (steps: readonly AnswerStep[]): boolean =>
  steps.some((step) => step.type === "call" && !step.hasNotBegun && changingTools.has(step.tool));

/** An answer's changes are no commit, so a model that is to take them back would go back to HEAD. */
export const nameRevisionBefore = (
  { requestId }: Pick<MessageRow, "requestId">,
  { hasTool }: Pick<HistoryReader, "hasTool">,
): string[] =>
  requestId && hasTool("git_restore_file")
    ? [
        `The revision before your last answer, for ${["git_show_file", "git_restore_file"].filter(hasTool).join(" and ")}: before-${requestId}`,
      ]
    : [];

/**
 * How a call ended that has no result. Of every tool: a model that does not know of a call makes it
 * again, and a sub-agent or a page may have sent something already.
 */
function describeOpenEnd({ tool, hasNotBegun }: CallStep): string {
  if (tool === "planning_questionnaire")
    return "Asked in your last answer, which ended before a reply";
  return hasNotBegun
    ? "Not run, since your last answer was stopped before"
    : "Cut off in your last answer, perhaps halfway";
}

const name = ({ tool, input }: CallStep) => cutOutcome(`${tool} ${JSON.stringify(input)}`);

function tell({ tool, input }: CallStep, { output, failure }: ResultStep): string {
  const text = tool === "planning_questionnaire" ? `${JSON.stringify(input)} ${output}` : output;
  const { file_path: path } = input;
  // Some failures don't name what they are about.
  const start = failure ? `${tool}${typeof path === "string" ? ` ${path}` : ""} ${failure}: ` : "";
  return start + cutOutcome(text.trim());
}

function shorten({ tool, output }: ResultStep): string {
  const { length, head, tail } = toolResultLimit;
  // A file would be read again.
  if (output.length <= length || tool === "read_file" || output.includes(SHOWN_INSTEAD))
    return output;
  const note = `[… ${output.length - head - tail} chars from earlier turn omitted …]`;
  // Providers refuse a text with half a character.
  return `${output.slice(0, head)}\n${note}\n${output.slice(-tail)}`.toWellFormed();
}
