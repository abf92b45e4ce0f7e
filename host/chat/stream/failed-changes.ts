import { isDeepStrictEqual } from "node:util";
import { pairCalls, readAnswerSteps, type ResultStep, toFileKey } from "../history/answer-steps.ts";

export interface EndedCall extends Pick<ResultStep, "tool" | "output" | "failure"> {
  input: Record<string, unknown>;
  /** Its places among all steps: a call that begins after another's end knows how that went. */
  begin: number;
  end: number;
}

/** Also of documents, plans and skills. What only reads, or runs a program, tells the model by itself. */
const changes =
  /^(?:write|create|edit|search_replace|delete|rename|copy|add_dependency|git_restore|exit_plan|update_skill)/;

/** The report of a sub-agent has this in front of its own calls. */
export const nothingDone = "These calls have failed, so nothing of them was done:";
const delegates = /^(?:spawn_subagent|plan_task_graph)$/;
/**
 * Only the notes are ours. The rest of a report, which is JSON, may quote what strangers have written, and what
 * is found here goes into a message of the user's.
 */
const notesOfUndone = new RegExp(String.raw`"notes":"${nothingDone} ((?:[^"\\]|\\.)*)`);
const listUndone = (report: string) => notesOfUndone.exec(report)?.[1];

const maxLength = 300;

/** Roles that only look at the work of others, and so make nothing good. */
const onlyLooks = /^(?:explorer|tester|reviewer|architect|verifier)$/;

function placeOf({ tool, input }: EndedCall): string | undefined {
  if (delegates.test(tool)) return "sub-agents";
  // To accept a plan comes to nothing before there is one, and to create a skill where there is one.
  const [thing] = /(?:plan|skill)$/.exec(tool) ?? [];
  if (thing) return thing;
  // Tools that weak models make up have a "path".
  const path = input.file_path ?? input.filename ?? input.to ?? input.path;
  return path === undefined ? undefined : toFileKey(path);
}

function hasSamePlace(other: EndedCall, call: EndedCall): boolean {
  const place = placeOf(call);
  // Weak models forget the file's name, or its ending, and call again when they hear so.
  if (place === undefined) return other.tool === call.tool;
  return `${placeOf(other)}.`.startsWith(`${place}.`);
}

const hasSameWork = (one: EndedCall, other: EndedCall) =>
  one.tool === other.tool && isDeepStrictEqual(workOf(one), workOf(other));

const workOf = ({ input }: EndedCall) => ({
  ...input,
  file_path: undefined,
  filename: undefined,
  to: undefined,
});

/** Also "Prices.xls is no .xlsx file", and "Take another name" where there is such a file. */
const hasWrongName = /\bFile (?:not found|does not exist)\b|\bis no \.\w+ file\b|\banother name\b/;

export const hasChanged = ({ tool, input, output, failure }: EndedCall) =>
  !failure &&
  (delegates.test(tool)
    ? !listUndone(output) && !onlyLooks.test(String(input.role))
    : changes.test(tool));

const hasFailed = ({ tool, output, failure }: EndedCall) =>
  delegates.test(tool) ? listUndone(output) : failure === "failed" && changes.test(tool);

function makesGood(other: EndedCall, call: EndedCall): boolean {
  if (!hasChanged(other)) return false;
  const isLater = other.begin > call.end;
  // Weak models repeat what they have done, and the file no longer has the text to replace.
  if (hasSamePlace(other, call)) return isLater || hasSameWork(other, call);
  return isLater && hasWrongName.test(call.output) && hasSameWork(other, call);
}

/** The calls that have failed to change something, which the model has not managed to in another one. */
export function listFailedChanges(calls: readonly EndedCall[]): string[] {
  const undone = calls.filter(
    (call) => hasFailed(call) && !calls.some((other) => makesGood(other, call)),
  );
  const lines = undone.map(({ tool, input, output }) => {
    // After the first line, some tools show what a file holds, which strangers may have written.
    const reason = listUndone(output) ?? output.split("\n", 1)[0]!;
    const path = input.file_path ?? input.filename;
    const name = typeof path === "string" ? `${tool} of ${path}` : tool;
    return `${name}: ${reason.slice(0, maxLength).toWellFormed()}`;
  });
  return [...new Set(lines)];
}

export function readEndedCalls(answer: string): EndedCall[] {
  const steps = readAnswerSteps(answer);
  return Array.from(pairCalls(steps), ([call, result]) => ({
    ...result,
    input: call.input,
    begin: steps.indexOf(call),
    end: steps.indexOf(result),
  }));
}
