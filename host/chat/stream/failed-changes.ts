import { pairCalls, readAnswerSteps, type ResultStep, toFileKey } from "../history/answer-steps.ts";

export interface EndedCall extends Pick<ResultStep, "tool" | "output" | "failure"> {
  input: Record<string, unknown>;
  /** Its places among all steps: a call that begins after another's end knows how that went. */
  begin: number;
  end: number;
}

/** Also of documents, plans and skills. What only reads, or runs a program, tells the model by itself. */
const changes =
  /^(?:write|create|edit|search_replace|delete|rename|copy|add_dependency|git_restore|exit_plan)/;

/** The report of a sub-agent has this in front of its own calls. */
export const nothingDone = "These calls have failed, so nothing of them was done:";
const delegates = /^(?:spawn_subagent|plan_task_graph)$/;
/** Reports are JSON. */
const listsInReport = new RegExp(String.raw`${nothingDone} ((?:[^"\\]|\\.)*)`, "g");

const maxLength = 300;

const placeOf = ({ tool, input }: EndedCall) =>
  delegates.test(tool) ? "sub-agents" : toFileKey(input.file_path ?? input.filename);

export const hasChanged = ({ tool, output, failure }: EndedCall) =>
  !failure && (changes.test(tool) || (delegates.test(tool) && !output.includes(nothingDone)));

const hasFailed = ({ tool, output, failure }: EndedCall) =>
  delegates.test(tool) ? output.includes(nothingDone) : failure === "failed" && changes.test(tool);

/** The calls that have failed to change something, and after which the model has not managed to. */
export function listFailedChanges(calls: readonly EndedCall[]): string[] {
  return calls
    .filter(
      (call) =>
        hasFailed(call) &&
        !calls.some(
          (later) =>
            hasChanged(later) && placeOf(later) === placeOf(call) && later.begin > call.end,
        ),
    )
    .map(({ tool, output }) => {
      const lists = Array.from(output.matchAll(listsInReport), ([, list]) => list);
      const reason = lists.join("; ") || output;
      return `${tool}: ${reason.slice(0, maxLength).toWellFormed()}`;
    });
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
